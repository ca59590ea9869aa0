import { FileText, Timer } from 'lucide-react'
import {
  plannerController,
  resolveBlockType,
  timeBlockGrammar,
  type PlannerBlockType,
  type RecurringSeries,
} from '#core/planner/index.ts'
import { isNativeMobile } from '#core/platform/platform.ts'
import { holdKeysWhile } from '#core/focus/typed-ahead.ts'
import { IconButton } from '#core/ui/index.ts'
import { StatusPip } from '#features/tasks/index.ts'
import { Attached } from './attached.tsx'
import { CardTools, kindStyle, TypeChoice } from './card-parts.tsx'
import type { BlockCalendarLink, OnCardChanged } from './card-target.ts'
import styles from './cards.module.css'
import { useChanges } from './changes.ts'
import { DeleteButtons } from './delete-buttons.tsx'
import * as changes from './item-changes.ts'
import { ItemRepeat, ItemTimes, ItemTitle } from './item-fields.tsx'
import { JoinButton } from './join-button.tsx'
import type { NewItemProps } from './new-item.tsx'

export interface ExistingItemProps extends Pick<NewItemProps, 'onRefused'> {
  target: changes.Item
  types: readonly PlannerBlockType[]
  onClose(): void
  onChanged: OnCardChanged
  onEditTypes(): void
  series: readonly RecurringSeries[]
  onEditSeries(seriesId: string, date: string): void
  /** For blocks only. */
  link: BlockCalendarLink | null
}

interface ItemToolsProps extends Pick<ExistingItemProps, 'target' | 'link' | 'onClose'> {
  title: string
  onDelete(whole: boolean): void
}

function ItemTools({ target, link, title, onDelete, onClose }: ItemToolsProps) {
  const callUrl = link && !link.missing && link.event?.event.conferenceUrl
  const isWholeSeries = target.kind === 'occurrence' && target.seriesOnly
  return (
    <CardTools onClose={onClose}>
      {callUrl && <JoinButton label="Join the call" url={callUrl} />}
      {!isNativeMobile() && (
        <IconButton
          icon={Timer}
          label="Start a Pomodoro for this"
          onClick={() => {
            void plannerController.startFocus(title)
            onClose()
          }}
        />
      )}
      {target.kind === 'block' && (
        <IconButton
          icon={FileText}
          label="Open daily log"
          onClick={() => {
            void plannerController.openDailyNote(target.path)
            onClose()
          }}
        />
      )}
      <DeleteButtons
        // The press may also save a title that was being typed. It still counts when the block has changed.
        key={target.kind}
        kind={target.kind === 'block' ? 'block' : isWholeSeries ? 'series' : 'day'}
        lines={timeBlockGrammar.countDeletedLines(target.kind === 'block' ? target.block : target.series.block)}
        onDelete={onDelete}
      />
    </CardTools>
  )
}

/** A block or a day of a series. What is changed here is written at once. */
export function ExistingItem(props: ExistingItemProps) {
  const { target, types, link, onClose } = props
  const { change, act, isBusy } = useChanges(target, props.onChanged)
  const item = target.kind === 'block' ? target.block : target.occurrence
  const date = target.kind === 'block' ? target.date : target.occurrence.date
  const isDone = target.kind === 'block' && target.block.done
  const isWholeSeries = target.kind === 'occurrence' && target.seriesOnly === true
  const { type, title } = resolveBlockType(item.title, item.tag, types)
  const isReadOnly = link !== null

  /** If somebody else has deleted or renamed the item, the typed title comes back in the card of a new one. */
  async function rename(text: string) {
    const isMade = await change((now) => changes.retitle(now, text, types))
    const { start, end } = item
    const typed = { kind: 'event', title: text, tag: type?.id ?? null, rule: null } as const
    if (!isMade) props.onRefused({ kind: 'create', method: 'click', date, start, end, typed, anchor: target.anchor })
  }

  return (
    <div className={styles.item} style={kindStyle(type)}>
      <ItemTools
        target={target}
        link={link}
        title={title}
        onClose={onClose}
        onDelete={(whole) => void act((now) => changes.remove(now, whole))}
      />
      <div className={`${styles.line} ${styles.head}`}>
        {isWholeSeries ? (
          <span />
        ) : (
          <StatusPip
            status={isDone ? 'done' : 'open'}
            aria-label={isDone ? 'Mark not done' : 'Mark done'}
            aria-disabled={isBusy}
            onClick={() => void act(changes.toggleDone)}
          />
        )}
        <ItemTitle title={title} isDone={isDone} isReadOnly={isReadOnly} onChange={rename} />
      </div>
      <ItemTimes
        date={isWholeSeries ? null : date}
        range={item}
        isReadOnly={isReadOnly}
        onChange={(range) => change((now) => changes.setTimes(now, range))}
      />
      <ItemRepeat
        item={target}
        date={date}
        series={props.series}
        link={link}
        isBusy={isBusy}
        onChange={(rule) => change((now) => changes.setRepeat(now, rule))}
        onUnlink={() => void act(changes.unlink)}
        onEditSeries={props.onEditSeries}
      />
      <TypeChoice
        types={types}
        chosen={type?.id ?? null}
        busy={isBusy}
        onChoose={(id) => void act((now) => changes.setType(now, id, types))}
        onEditTypes={props.onEditTypes}
      />
      {!isWholeSeries && (
        <Attached
          target={target}
          busy={isBusy}
          // What is typed from the press on is for the new note.
          onAttach={(kind) => holdKeysWhile(act((now) => changes.attach(now, kind)))}
          onOpen={(open) => {
            void open()
            onClose()
          }}
        />
      )}
    </div>
  )
}
