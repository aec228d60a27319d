import { t } from '#shared/language/translate.ts'

interface HeldTextProps {
  /** The field's text from another window or device. */
  text: string
  onResolve: (mine: boolean) => void
}

/** Shown when a text was changed here and elsewhere: the other version, and the choice between the two. */
export const HeldText = ({ text, onResolve }: HeldTextProps) => (
  <div className="recess held" role="status">
    <span className="label">{t('itemDetail.editsFromAnotherWindowOrDevice')}</span>
    <p>{text || <span className="empty">{t('common.empty')}</span>}</p>
    <div>
      <button type="button" className="btn" onClick={() => onResolve(false)}>
        {t('itemDetail.useThis')}
      </button>
      <button type="button" className="btn" onClick={() => onResolve(true)}>
        {t('itemDetail.keepMine')}
      </button>
    </div>
  </div>
)
