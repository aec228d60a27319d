import { t } from '#shared/language/translate.ts'

interface HeldTextProps {
  /** What another window or device made of the field. */
  text: string
  onResolve: (mine: boolean) => void
}

/** Both sides changed a text: here is the other one, for the user to choose. */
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
