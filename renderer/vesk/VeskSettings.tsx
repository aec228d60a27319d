import { type ReactNode, type RefObject, useEffect, useId, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { SessionAverage } from '#shared/records/session.ts'
import { ConfirmButton } from '../ui/ConfirmButton.tsx'
import { Icon } from '../ui/Icon.tsx'
import { keepTabInside } from '../ui/keep-tab-inside.ts'
import { PlanSettings } from './PlanSettings.tsx'
import type { PlanRules } from './plan-rules.ts'
import { ResourceSettings } from './ResourceSettings.tsx'
import type { ResourceInputs } from './resource-inputs.ts'
import { StateSettings } from './StateSettings.tsx'
import type { Guarded } from './use-error-line.ts'
import type { WorkspaceDetailProps } from './WorkspaceDetail.tsx'

interface VeskSettingsProps extends WorkspaceDetailProps {
  guarded: Guarded
  inputs: ResourceInputs
  plans: PlanRules
  average: SessionAverage | null
  onStateReason: (reason: string | null) => void
  onStateWrite: (write: Promise<unknown>) => void
  popover: RefObject<HTMLElement | null>
  open: boolean
  onToggle: (open: boolean) => void
  onRenameStart: () => void
  /** The page's error, shown here while the settings cover the page. */
  notice: ReactNode
}

/** The button in a vesk's head, and the pop-up with its settings. */
export function VeskSettings(props: VeskSettingsProps) {
  const { workspace, popover, open, onToggle, backgroundButton, guarded, notice } = props
  const id = useId()
  // Once opened, the content stays mounted, to keep what is typed in it.
  const [mounted, setMounted] = useState(false)
  // The pop-up unmounts with the page's head, as when a session starts. That fires no `toggle` event.
  useEffect(() => () => onToggle(false), [onToggle])
  return (
    <>
      <button
        type="button"
        className="icon-btn"
        aria-label={t('workspaceDetail.veskSettings')}
        title={t('workspaceDetail.veskSettings')}
        aria-expanded={open}
        popoverTarget={id}
      >
        <Icon name="settings" />
      </button>
      <section
        ref={popover}
        id={id}
        popover="auto"
        className="dialog vset"
        aria-label={t('workspaceDetail.veskSettings')}
        onKeyDown={keepTabInside}
        onBeforeToggle={toggle => {
          if (toggle.target !== popover.current) return
          if (toggle.newState === 'open') setMounted(true)
          onToggle(toggle.newState === 'open')
        }}
      >
        {mounted && (
          <>
            <header>
              <h2>{t('workspaceDetail.veskSettings')}</h2>
              <button
                type="button"
                className="icon-btn"
                aria-label={t('workspaceDetail.closeVeskSettings')}
                popoverTarget={id}
                popoverTargetAction="hide"
              >
                <Icon name="close" />
              </button>
            </header>
            <div className="cols">
              <div>
                {backgroundButton && (
                  <div className="set-row">
                    <span className="label">{t('workspaceDetail.background')}</span>
                    {backgroundButton}
                  </div>
                )}
                <StateSettings
                  workspace={workspace}
                  onReason={props.onStateReason}
                  onWrite={props.onStateWrite}
                  onChanged={props.onSettingsChanged}
                />
                <div className="set-row">
                  <span className="label">{t('common.name')}</span>
                  <button type="button" className="btn" onClick={props.onRenameStart}>
                    {t('common.rename')}
                  </button>
                </div>
              </div>
              <div>
                <PlanSettings {...props} />
                <ResourceSettings {...props} />
              </div>
            </div>
            <footer>
              {open && notice}
              <ConfirmButton
                className="btn bare late"
                label={t('common.delete')}
                armedLabel={t('workspaceDetail.confirmDelete')}
                onConfirm={() => guarded(props.onDelete)}
              />
            </footer>
          </>
        )}
      </section>
    </>
  )
}
