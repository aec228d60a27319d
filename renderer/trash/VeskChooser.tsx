import { useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'

interface VeskChooserProps {
  workspaces: WorkspaceView[]
  onRestore: (workspaceId: string) => void
}

/** Asks to which vesk a picture is restored if its own was deleted. */
export function VeskChooser({ workspaces, onRestore }: VeskChooserProps) {
  const [picked, setPicked] = useState('')
  // The picked vesk may have been deleted meanwhile.
  const chosen = workspaces.some(({ id }) => id === picked) ? picked : ''
  if (workspaces.length === 0) {
    return (
      <p className="choose empty" role="status">
        {t('images.noRestoreVesk')}
      </p>
    )
  }
  return (
    <div className="choose">
      <select
        // biome-ignore lint/a11y/noAutofocus: the user has just opened it, and it is before the pressed button
        autoFocus
        className="pick"
        aria-label={t('images.restoreVesk')}
        value={chosen}
        onChange={change => setPicked(change.target.value)}
      >
        <option value="" disabled>
          {t('images.restoreVesk')}
        </option>
        {workspaces.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
      <button type="button" className="btn l" disabled={!chosen} onClick={() => onRestore(chosen)}>
        {t('trashView.restore')}
      </button>
    </div>
  )
}
