import { t } from '#shared/language/translate.ts'
import { Notice } from '../ui/Notice.tsx'
import type { Catalog } from './catalog.ts'

/** While task states and tags aren't available: shows why, with a button to read them again. */
export const CatalogNotice = ({ catalog }: { catalog: Catalog }) =>
  !catalog.ready && (
    <Notice wrong={catalog.error !== null}>
      {catalog.error ?? t('catalog.loading')}
      <button type="button" className="link" onClick={() => catalog.refresh()}>
        {t('catalog.retry')}
      </button>
    </Notice>
  )
