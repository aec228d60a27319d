import { useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'

interface VeskChooserProps {
  workspaces: WorkspaceView[]
  onRestore: (workspaceId: string) => void
}

/** Asks where a picture is to go whose own vesk has been deleted. */
export function VeskChooser({ workspaces, onRestore }: VeskChooserProps) {
  const [picked, setPicked] = useState('')
  // It may have been deleted meanwhile.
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
        // biome-ignore lint/a11y/noAutofocus: it opens on the user's request, and stands before the button that asked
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
