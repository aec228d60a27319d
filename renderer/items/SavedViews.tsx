import { t } from '#shared/language/translate.ts'
import { Icon } from '../ui/Icon.tsx'
import { LineEditor } from '../ui/LineEditor.tsx'
import { Notice } from '../ui/Notice.tsx'
import { type CountBadge, NavRow, NavSection } from './NavSection.tsx'
import type { SavedViews } from './use-saved-views.ts'

interface SavedViewsProps<Config> {
  saved: SavedViews<Config>
}

/** The saved views in the sidebar. */
export function SavedViewList<Config>({
  saved,
  count,
}: SavedViewsProps<Config> & { count: (config: Config) => CountBadge | null }) {
  const { rows, seen, busy, form, saveBlocked } = saved
  const gone = seen !== null && !saved.listed
  if (rows.length === 0 && !gone) return null
  const disabled = busy || form !== null
  return (
    <NavSection
      title={t('savedViews.savedViews')}
      action={
        <button
          type="button"
          className="icon-btn s"
          aria-label={t('savedViews.saveView')}
          title={saveBlocked ?? t('savedViews.saveView')}
          disabled={disabled || saveBlocked !== null}
          onClick={() => saved.open(true)}
        >
          <Icon name="plus" />
        </button>
      }
    >
      {gone && <NavRow label={seen.name + t('savedViews.deleted')} selected disabled onSelect={() => {}} />}
      {rows.map(({ id, name, config }) => (
        <NavRow
          key={id}
          label={name}
          count={count(config)}
          selected={id === seen?.id}
          disabled={busy}
          onSelect={() => saved.pick(id)}
        />
      ))}
    </NavSection>
  )
}

/** The actions for the current view, at the end of the view menu. */
export function SavedViewActions<Config>({ saved }: SavedViewsProps<Config>) {
  const { kind, seen, busy, form, saveBlocked } = saved
  const disabled = busy || form !== null
  const save = (label: string, fresh: boolean) => (
    <button
      type="button"
      data-close-panel
      disabled={disabled || saveBlocked !== null}
      aria-description={saveBlocked ?? undefined}
      onClick={() => saved.open(fresh)}
    >
      {label}
    </button>
  )
  return (
    <fieldset className="places" aria-label={t('savedViews.savedViews')}>
      {seen && save(t('savedViews.editView'), false)}
      {save(t('savedViews.saveView'), true)}
      {saveBlocked && <p className="sum">{saveBlocked}</p>}
      {seen && (
        <>
          <hr className="menu-separator" />
          <button type="button" data-close-panel disabled={disabled} onClick={() => saved.remove()}>
            {t(kind === 'task' ? 'savedViews.deleteViewKeepTasks' : 'savedViews.deleteViewKeepNotes')}
          </button>
        </>
      )}
    </fieldset>
  )
}

/** A mark in the page's head: the view has changed since it was saved. */
export const SavedViewMark = <Config,>({ saved }: SavedViewsProps<Config>) =>
  saved.modified && (
    <span className="tag" title={t('savedViews.settingsChangedSaveWithEditView')}>
      {t('itemsView.modified')}
    </span>
  )

/** The form for a view's name, with a notice if the selected view was changed or deleted elsewhere. */
export function SavedViewForm<Config>({ saved }: SavedViewsProps<Config>) {
  const { form, seen, busy, error, saveBlocked } = saved
  const unsavable = busy || !form?.name.trim() || saveBlocked !== null
  return (
    <>
      {form && (
        <form
          className="name-form"
          aria-label={t(form.fresh ? 'savedViews.saveView' : 'savedViews.editView')}
          onSubmit={submit => {
            submit.preventDefault()
            saved.save()
          }}
        >
          <LineEditor
            autoFocus
            oldName={seen?.name}
            data-field="view"
            label={t('savedViews.viewName')}
            placeholder={t('savedViews.viewName')}
            maxLength={120}
            value={form.name}
            disabled={busy}
            onChange={saved.type}
            onSubmit={() => saved.save()}
            onCancel={saved.close}
          />
          <button type="submit" className="btn l" disabled={unsavable}>
            {t('common.save')}
          </button>
          {seen && !form.fresh && (
            <button type="button" className="btn l" disabled={unsavable} onClick={() => saved.save(true)}>
              {t('savedViews.saveAsNewView')}
            </button>
          )}
          <button type="button" className="btn l bare" disabled={busy} onClick={saved.close}>
            {t('common.cancel')}
          </button>
          {saveBlocked && <p className="sum">{saveBlocked}</p>}
        </form>
      )}
      {saved.changed && (
        <Notice>
          <span>{t('savedViews.theSavedViewWasChangedOrDeleted')}</span>
          {saved.listed && (
            <button
              type="button"
              className="link"
              disabled={busy || form !== null}
              onClick={() => saved.pick(seen!.id)}
            >
              {t('common.reload')}
            </button>
          )}
        </Notice>
      )}
      {error && <Notice wrong>{error}</Notice>}
    </>
  )
}
