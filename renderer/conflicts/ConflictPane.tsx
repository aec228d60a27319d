import { type MouseEvent, useEffect, useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import type { ConflictView } from '#shared/records/conflict.ts'
import { CatalogNotice } from '../catalog/CatalogNotice.tsx'
import { useCatalog } from '../catalog/catalog.ts'
import { isFocusLost } from '../ui/focus.ts'
import { Icon } from '../ui/Icon.tsx'
import { Notice } from '../ui/Notice.tsx'
import { expectNextClick, rowsMayMove } from '../ui/pointer.ts'
import { useRefocus } from '../ui/use-refocus.ts'
import { useWrite } from '../ui/use-write.ts'
import { ConflictEntry } from './ConflictEntry.tsx'
import './conflicts.css'

export interface ConflictPaneProps {
  /** The open conflicts, oldest first. */
  conflicts: ConflictView[]
  onOpenItem: (id: string) => void
  onSelectWorkspace: (id: string) => void
  /** If either fails, the pane shows the error. */
  onResolve: (id: string) => Promise<void>
  onRestore: (id: string) => Promise<void>
  onClose: () => void
}

/** The open sync conflicts, each with the other device's values beside the uploaded ones. */
export function ConflictPane(props: ConflictPaneProps) {
  const { conflicts, onOpenItem, onSelectWorkspace, onResolve, onRestore, onClose } = props
  const catalog = useCatalog()
  const { write, error } = useWrite()
  const refocus = useRefocus()
  const heading = useRef<HTMLHeadingElement>(null)
  const list = useRef<HTMLDivElement>(null)

  // The pane is last in the tab order, so it gets the focus when it opens, and returns it when it closes.
  useEffect(() => {
    const opener = document.activeElement as HTMLElement | null
    heading.current?.focus()
    return () => {
      if (isFocusLost()) opener?.focus()
    }
  }, [])

  async function resolve(id: string, index: number, click: MouseEvent) {
    expectNextClick(click)
    const resolved = await write(async () => {
      await onResolve(id)
      // The others have moved up. Until then, a click may be meant for the one that was there, and is ignored.
      await rowsMayMove()
    })
    if (!resolved) return
    refocus(() => list.current?.querySelectorAll('h3')[index] ?? heading.current)
  }

  return (
    <>
      <header className="conflicts-head">
        <h2 className="grow" ref={heading} tabIndex={-1}>
          {t('common.conflictingEditsFromAnotherDevice')} <span className="count">{conflicts.length}</span>
        </h2>
        <button type="button" className="icon-btn" aria-label={t('common.close')} onClick={onClose}>
          <Icon name="close" />
        </button>
      </header>
      <CatalogNotice catalog={catalog} />
      {error && <Notice wrong>{error}</Notice>}
      <div className="conflicts" ref={list}>
        {conflicts.length === 0 && <p className="empty">{t('conflictPane.noConflictingEdits')}</p>}
        {conflicts.map((conflict, index) => (
          <ConflictEntry
            key={conflict.id}
            conflict={conflict}
            catalog={catalog}
            onOpen={() => (conflict.tableName === 'items' ? onOpenItem : onSelectWorkspace)(conflict.rowId)}
            onRestore={() => write(() => onRestore(conflict.id))}
            onResolve={click => resolve(conflict.id, index, click)}
          />
        ))}
      </div>
    </>
  )
}
