import { t } from '#shared/language/translate.ts'
import { Notice } from '../ui/Notice.tsx'
import type { Catalog } from './catalog.ts'

/** Why task states and tags can't be used yet, with a way to read them again. Nothing while they can. */
export const CatalogNotice = ({ catalog }: { catalog: Catalog }) =>
  !catalog.ready && (
    <Notice wrong={catalog.error !== null}>
      {catalog.error ?? t('catalog.loading')}
      <button type="button" className="link" onClick={() => catalog.refresh()}>
        {t('catalog.retry')}
      </button>
    </Notice>
  )
