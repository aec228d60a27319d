import { markdownToDoc } from '#shared/body/markdown-reader.ts'
import { docToPlain } from '#shared/body/plain-text.ts'
import { t } from '#shared/language/translate.ts'
import { Fold } from '../ui/Fold.tsx'

interface ItemOriginProps {
  /** The passage as markdown. */
  quote: string
  onOpen: () => void
}

/** The passage of a note from which the task was extracted, with a link to the note. */
export const ItemOrigin = ({ quote, onOpen }: ItemOriginProps) => (
  <div className="origin">
    <button type="button" className="link" onClick={onOpen}>
      {t('common.openSource')}
    </button>
    <Fold label={t('itemDetail.sourceTextForThisTask')}>
      <blockquote>{docToPlain(markdownToDoc(quote))}</blockquote>
      <p className="sum">{t('itemDetail.thisPassageWasCopiedWhenTheTaskWasAdded')}</p>
    </Fold>
  </div>
)
