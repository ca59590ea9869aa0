import { ArrowDown, ArrowUp, LibraryBig, Lock, Plus, Trash2, X } from 'lucide-react'
import type { ReactNode } from 'react'
import {
  DASHBOARD_WIDGET_LIMIT,
  dashboardWidgets,
  isSameKind,
  WIDGET_SIZES,
  widgetSize,
  type DashboardWidget,
  type WidgetSize,
} from '#core/dashboard/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { Badge, Button, Icon, IconButton, Modal, Segments, type Choice, type IconShape } from '#core/ui/index.ts'
import { dashboardController } from '#core/workspace/index.ts'
import { numberedWidgetNames, widgetPickerOptions, type Shelf, type ShelfEntries } from './widget-options.ts'
import styles from './picker.module.css'

const WIDGET_SIZE_LABELS: readonly Choice<WidgetSize>[] = [
  { value: 'half', label: 'Half' },
  { value: 'full', label: 'Full' },
]

interface OptionProps {
  icon: IconShape
  name: string
  detail: string
  /** How often it is on the dashboard. */
  count?: number
  children: ReactNode
}

const Option = ({ icon, name, detail, count = 0, children }: OptionProps) => (
  <li className={styles.option}>
    <span className="icon-tile">
      <Icon of={icon} />
    </span>
    <div>
      <b>{name}</b> {count > 0 && <Badge>{count === 1 ? 'Added' : `Added ×${count}`}</Badge>}
      <p>{detail}</p>
    </div>
    {children}
  </li>
)

export interface WidgetPickerProps {
  definitions: readonly Shelf[]
  entries: ShelfEntries
  /** The widgets on the dashboard. */
  widgets: readonly DashboardWidget[]
  onClose(): void
}

function PlacedWidget({ widget, name, at, count, definitions }: PlacedWidgetProps) {
  const { id, kind } = widget
  const move = (direction: 'up' | 'down') => () => dashboardWidgets.update(definitions, id, { move: direction })
  return (
    <li className={styles.placed}>
      <span className="cut">{name}</span>
      {!isNativeMobile() &&
        (WIDGET_SIZES[kind].length > 1 ? (
          <Segments
            label={`${name} width`}
            value={widgetSize(widget)}
            choices={WIDGET_SIZE_LABELS}
            onChange={(size) => dashboardWidgets.update(definitions, id, { size })}
          />
        ) : (
          <small>Full width</small>
        ))}
      <IconButton
        icon={ArrowUp}
        label="Move up"
        aria-label={`Move ${name} up`}
        disabled={at === 0}
        onClick={move('up')}
      />
      <IconButton
        icon={ArrowDown}
        label="Move down"
        aria-label={`Move ${name} down`}
        disabled={at === count - 1}
        onClick={move('down')}
      />
      <IconButton
        icon={Trash2}
        label="Remove from Dashboard"
        aria-label={`Remove ${name} from Dashboard`}
        onClick={() => dashboardWidgets.remove(definitions, id, 'picker')}
      />
    </li>
  )
}

interface PlacedWidgetProps {
  widget: DashboardWidget
  name: string
  at: number
  count: number
  definitions: readonly Shelf[]
}

/** Adds widgets to the dashboard, and arranges those on it. */
export function DashboardWidgetPicker({ definitions, entries, widgets, onClose }: WidgetPickerProps) {
  const isFull = widgets.length >= DASHBOARD_WIDGET_LIMIT
  const names = numberedWidgetNames(widgets, definitions)
  const isPhone = isNativeMobile()
  return (
    <Modal className={styles.picker} label="Add to Dashboard" onClose={onClose}>
      <header>
        <h2>Add to Dashboard</h2>
        <IconButton icon={X} label="Close" onClick={onClose} />
      </header>
      <p className={styles.hint} aria-live="polite">
        {isFull
          ? `Your dashboard holds up to ${DASHBOARD_WIDGET_LIMIT} widgets. Remove one below to add another.`
          : `Pick what your dashboard shows. You can add the same one more than once. ${widgets.length} of ${DASHBOARD_WIDGET_LIMIT} used.`}
      </p>
      <ul>
        {widgetPickerOptions(definitions, entries).map(({ key, widget, ...option }) => (
          <Option key={key} {...option} count={widgets.filter((other) => isSameKind(other, widget)).length}>
            <Button
              icon={Plus}
              aria-label={`Add ${option.name} to Dashboard`}
              disabled={isFull}
              onClick={() => dashboardWidgets.add(definitions, widget, 'picker') && onClose()}
            >
              Add
            </Button>
          </Option>
        ))}
        {definitions.length === 0 && (
          <Option
            icon={LibraryBig}
            name="Collections"
            detail="Shelves of movies, books or podcasts. Start one, then add it here."
          >
            <Button
              onClick={() => {
                dashboardController.setLens('collections')
                onClose()
              }}
            >
              Start one
            </Button>
          </Option>
        )}
      </ul>
      {widgets.length > 0 && (
        <section>
          <h3>On your dashboard</h3>
          {!isPhone && (
            <p className={styles.hint}>Move, resize or remove. Two half-width widgets in a row sit side by side.</p>
          )}
          <ol>
            {!isPhone && (
              <li className={styles.placed}>
                <span className="cut">Create</span>
                <small>
                  <Icon of={Lock} /> Always first
                </small>
              </li>
            )}
            {widgets.map((widget, at) => (
              <PlacedWidget
                key={widget.id}
                widget={widget}
                name={names[at]!}
                at={at}
                count={widgets.length}
                definitions={definitions}
              />
            ))}
          </ol>
        </section>
      )}
    </Modal>
  )
}
