import { t } from '#shared/language/translate.ts'
import type { PlanBlock } from '#shared/records/calendar.ts'
import { Icon } from '../ui/Icon.tsx'
import { clipToDay, isNow, mergeBlocks, plannedLabel, timeRange } from '../view/plan-blocks.ts'
import type { WorkspaceListProps } from './WorkspaceList.tsx'

type TodayPlanProps = Pick<
  WorkspaceListProps,
  | 'workspaces'
  | 'groups'
  | 'selectedId'
  | 'planBlocks'
  | 'planKnown'
  | 'now'
  | 'calendar'
  | 'onSelect'
  | 'onOpenItems'
>

/** The vesks in the order of today's plan, then those that aren't planned today. */
export function TodayPlan(props: TodayPlanProps) {
  const { workspaces, groups, selectedId, planBlocks, planKnown, now, calendar, onSelect } = props
  const blocks = mergeBlocks(clipToDay(planBlocks, now))
  const ofVesks = blocks.filter(({ itemId }) => !itemId)
  const planned = new Set(ofVesks.map(({ workspaceId }) => workspaceId))
  const unplanned = workspaces.filter(({ id }) => !planned.has(id))

  return (
    <>
      {groups.map(({ id, name }) => (
        <button
          type="button"
          key={id}
          className={`side-row ${id === selectedId ? 'is-on' : ''}`}
          onClick={() => onSelect(id)}
        >
          <Icon name="list" />
          <span className="cut">{name}</span>
        </button>
      ))}
      {groups.length > 0 && <div className="side-gap" />}
      {blocks.map(block => (
        <BlockRow key={block.eventId} block={block} {...props} />
      ))}
      {ofVesks.length > 0 && (
        <p className="count side-total">
          {t('workspaceList.today')}
          {plannedLabel(blocks)}
        </p>
      )}
      {blocks.length === 0 && planKnown && calendar.status?.state === 'connected' && (
        <p className="count side-total">{t('workspaceList.nothingPlannedToday')}</p>
      )}
      {blocks.length > 0 && unplanned.length > 0 && <hr />}
      {unplanned.map(({ id, name }) => (
        <VeskRow key={id} name={name} selected={id === selectedId} onSelect={() => onSelect(id)} />
      ))}
    </>
  )
}

function BlockRow({
  block,
  workspaces,
  selectedId,
  now,
  onSelect,
  onOpenItems,
}: TodayPlanProps & { block: PlanBlock }) {
  const { itemId, title } = block
  const vesk = workspaces.find(({ id }) => id === block.workspaceId)
  const content = (
    <>
      <span className="time">{timeRange(block)}</span>
      <span className="cut grow">{vesk && !itemId ? vesk.name : title}</span>
      {isNow(block, now) && <span className="now">{t('common.now')}</span>}
    </>
  )
  // The vesk was deleted, so the entry isn't a link.
  if (!vesk && !itemId) return <p className="side-row is-quiet is-still">{content}</p>

  const selected = !itemId && vesk?.id === selectedId
  return (
    <button
      type="button"
      className={`side-row ${selected ? 'is-on' : ''} ${itemId ? 'is-quiet' : ''}`}
      aria-current={selected ? 'page' : undefined}
      onClick={() => (vesk ? onSelect(vesk.id) : onOpenItems('task', itemId!))}
    >
      {content}
    </button>
  )
}

interface VeskRowProps {
  name: string
  selected: boolean
  onSelect: () => void
}

const VeskRow = ({ name, selected, onSelect }: VeskRowProps) => (
  <button
    type="button"
    className={`side-row ${selected ? 'is-on' : ''}`}
    aria-current={selected ? 'page' : undefined}
    onClick={onSelect}
  >
    <span className="cut">{name}</span>
  </button>
)
