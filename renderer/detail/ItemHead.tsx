import type { ReactNode, Ref } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'
import { HistoryControls } from '../navigation/HistoryControls.tsx'
import { Check } from '../ui/Check.tsx'
import { Icon } from '../ui/Icon.tsx'

interface ItemHeadProps {
  /** Null before the first read; then there is only the close button. */
  item: Item | null
  ready: boolean
  embedded: boolean
  floating: boolean
  children: ReactNode
  pageButton: Ref<HTMLButtonElement>
  onToggle: () => void
  onFullPage?: () => void
  onFloat: () => void
  onClose: () => void
}

export const ItemHead = ({
  item,
  ready,
  embedded,
  floating,
  children,
  pageButton,
  onToggle,
  onFullPage,
  onFloat,
  onClose,
}: ItemHeadProps) => (
  <header>
    {embedded && <HistoryControls />}
    {item?.kind === 'task' && (
      <Check
        label={t(item.done ? 'common.markIncomplete' : 'common.done')}
        checked={item.done}
        disabled={!ready}
        onToggle={onToggle}
      />
    )}
    {item?.kind === 'note' && <i className="dot" />}
    <span className="kind grow">{item && t(item.kind === 'task' ? 'common.task' : 'common.note')}</span>
    {children}
    {!floating && (
      <>
        {item && onFullPage && (
          <button
            type="button"
            ref={pageButton}
            className="icon-btn"
            aria-label={t('itemDetail.openAsPage')}
            title={t('itemDetail.openAsPage')}
            onClick={onFullPage}
          >
            <Icon name="expand" />
          </button>
        )}
        {item && (
          <button
            type="button"
            className="icon-btn"
            aria-label={t('common.float')}
            title={t('itemDetail.keepAboveOtherApps')}
            onClick={onFloat}
          >
            <Icon name="float" />
          </button>
        )}
        <button
          type="button"
          className="icon-btn"
          aria-label={t('common.close')}
          title={t('common.close')}
          onClick={onClose}
        >
          <Icon name="close" />
        </button>
      </>
    )}
  </header>
)
