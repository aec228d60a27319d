import { useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { useLeaveCheck } from '../navigation/use-leave-check.ts'
import { Icon } from '../ui/Icon.tsx'
import { LineEditor } from '../ui/LineEditor.tsx'
import { Notice } from '../ui/Notice.tsx'
import { useWrite } from '../ui/use-write.ts'

interface AddFormProps {
  /** Each increase opens the field for a new vesk. */
  requests: number
  /** Both return true on success. Otherwise the typed name stays, for another attempt. */
  onCreate: (name: string) => Promise<boolean>
  onCreateGroup: (name: string) => Promise<boolean>
}

/** The buttons for a new vesk and a new group. A click replaces them with a field for the name. */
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
    // Cleared first: removing the field triggers its `onLeave`, which would submit the name.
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
    // Keep text typed during the save.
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
