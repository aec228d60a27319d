import { useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { useLeaveCheck } from '../navigation/use-leave-check.ts'
import { Icon } from '../ui/Icon.tsx'
import { LineEditor } from '../ui/LineEditor.tsx'
import { Notice } from '../ui/Notice.tsx'
import { useWrite } from '../ui/use-write.ts'

interface AddFormProps {
  /** Each further one opens the field for a new vesk. */
  requests: number
  /** Both answer true once the thing was made; otherwise the name stays to be tried again. */
  onCreate: (name: string) => Promise<boolean>
  onCreateGroup: (name: string) => Promise<boolean>
}

/** Names a new vesk or a new group, in the place of the buttons that asked for it. */
export function AddForm({ requests, onCreate, onCreateGroup }: AddFormProps) {
  const [adding, setAdding] = useState<'vesk' | 'group' | null>(null)
  const [name, setName] = useState('')
  const { busy, error, write, fail, clearError } = useWrite()
  const typed = useRef('')
  typed.current = name

  useEffect(() => {
    if (requests > 0) setAdding('vesk')
  }, [requests])

  const unsaved = adding !== null && name.trim() !== ''
  useLocalDraft(t('drafts.vesk'), unsaved ? { name, addingGroup: adding === 'group' } : null)
  useLeaveCheck(() => {
    if (busy) return t('workspaceList.savingANewVesk')
    if (!unsaved) return null
    const reason = t('workspaceList.saveTheNewVeskNameOrCancelEditing')
    fail(reason)
    return reason
  })

  function close() {
    // The field also reports that it lost the focus while it goes.
    typed.current = ''
    setName('')
    setAdding(null)
    clearError()
  }

  async function submit() {
    const name = typed.current
    if (busy) return
    if (!name.trim()) return close()
    const create = adding === 'group' ? onCreateGroup : onCreate
    // Whoever typed on meanwhile has begun another name.
    await write(async () => {
      if ((await create(name)) && typed.current === name) close()
    })
  }

  return (
    <div className="side-add">
      {adding ? (
        <LineEditor
          autoFocus
          label={adding === 'group' ? t('workspaceList.newGroup') : t('workspaceList.newVesk2')}
          placeholder={t('common.name')}
          value={name}
          onChange={setName}
          onSubmit={submit}
          onCancel={close}
          onLeave={submit}
        />
      ) : (
        <>
          <button
            type="button"
            className="side-row is-quiet"
            aria-label={t('workspaceList.newVesk')}
            onClick={() => setAdding('vesk')}
          >
            <Icon name="plus" />
            {t('workspaceList.newVesk2')}
          </button>
          <button type="button" className="side-row is-quiet" onClick={() => setAdding('group')}>
            <Icon name="plus" />
            {t('workspaceList.newGroup')}
          </button>
        </>
      )}
      {error && <Notice wrong>{error}</Notice>}
    </div>
  )
}
