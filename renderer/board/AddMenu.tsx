import { t } from '#shared/language/translate.ts'
import { Icon } from '../ui/Icon.tsx'
import { Menu, MenuItem } from '../ui/Menu.tsx'
import { hiddenFields } from '../view/vocabulary.ts'
import { useBoard, useBoardState } from './board-context.ts'
import { usePictureActions } from './pictures/picture-context.ts'

/** The menu that adds something to the board. */
export function AddMenu() {
  const { model, deleted } = useBoard()
  const saving = useBoardState(model, state => state.saving)
  return (
    <Menu
      className="btn bare"
      disabled={deleted || saving}
      label={
        <>
          <Icon name="plus" />
          {t('common.add')}
        </>
      }
    >
      {close => <Choices close={close} />}
    </Menu>
  )
}

function Choices({ close }: { close: () => void }) {
  const { model, workspace } = useBoard()
  const { addImage } = usePictureActions()
  const here = ({ config }: { config: { where: string } }) =>
    config.where === 'all' || config.where === workspace.id
  const taskViews = useBoardState(model, state => state.taskViews).filter(here)
  const noteViews = useBoardState(model, state => state.noteViews).filter(here)
  const views = [
    ...taskViews.map(({ id, name }) => ({ kind: 'task_view' as const, id, name })),
    ...noteViews.map(({ id, name }) => ({ kind: 'note_view' as const, id, name })),
  ]
  return (
    <>
      {!hiddenFields(workspace).has('section') && (
        <MenuItem close={close} onSelect={() => model.composer.open('section')}>
          {t('veskBoard.taskSection')}
        </MenuItem>
      )}
      <MenuItem close={close} onSelect={() => model.composer.open('note')}>
        {t('common.note')}
      </MenuItem>
      <MenuItem close={close} onSelect={addImage}>
        {t('veskBoard.imageFromFile')}
      </MenuItem>
      <Menu submenu label={t('veskBoard.attachView')} disabled={views.length === 0}>
        {closeViews =>
          views.map(({ kind, id, name }) => (
            <MenuItem
              key={id}
              close={() => {
                closeViews()
                close()
              }}
              onSelect={() => model.attachView(kind, id)}
            >
              {name}
            </MenuItem>
          ))
        }
      </Menu>
      {views.length === 0 && <p className="menu-heading">{t('veskBoard.noSavedViews')}</p>}
    </>
  )
}
