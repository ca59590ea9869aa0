import { Check, ChevronDown } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { rightBarPanels } from '#core/registry/views.ts'
import { Icon, moveAlong } from '#core/ui/index.ts'
import { RIGHT_BAR_SLOT_OPTIONS, type RightBarSlotView } from './stored-views.ts'

export type RightBarTab = 'today' | 'ask' | RightBarSlotView

interface RightBarTabHeaderProps {
  tab: RightBarTab
  slotView: RightBarSlotView
  onTab(tab: RightBarTab): void
  onSlotView(view: RightBarSlotView): void
}

/** Closes on a click elsewhere. Escape also returns the focus to the element that opened the menu. */
function SlotMenu({
  slotView,
  onChoose,
  onClose,
}: {
  slotView: RightBarSlotView
  onChoose(view: RightBarSlotView): void
  onClose(): void
}) {
  const menu = useRef<HTMLDivElement>(null)
  useEffect(() => menu.current?.querySelector<HTMLElement>('[aria-checked="true"]')?.focus(), [])
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== 'Escape' && event.key !== 'Tab') return moveAlong(event, { upright: true })
    event.preventDefault()
    event.stopPropagation()
    onClose()
  }
  return (
    <div className="menu" role="menu" ref={menu} onKeyDown={onKeyDown}>
      {RIGHT_BAR_SLOT_OPTIONS.map(({ value, label }) => (
        <button
          key={value}
          type="button"
          role="menuitemradio"
          aria-checked={value === slotView}
          className="menu-item"
          onClick={() => onChoose(value)}
        >
          <span className="cut">{label}</span>
          {value === slotView && <Icon of={Check} className="end" />}
        </button>
      ))}
    </div>
  )
}

export function RightBarTabHeader({ tab, slotView, onTab, onSlotView }: RightBarTabHeaderProps) {
  const [isMenuOpen, setMenuOpen] = useState(false)
  const menu = useRef<HTMLSpanElement>(null)
  const chevron = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (!isMenuOpen) return
    const leave = (event: PointerEvent) => !menu.current?.contains(event.target as Node) && setMenuOpen(false)
    addEventListener('pointerdown', leave, true)
    return () => removeEventListener('pointerdown', leave, true)
  }, [isMenuOpen])

  const closeMenu = () => {
    setMenuOpen(false)
    chevron.current?.focus()
  }
  const segment = (value: RightBarTab, label: string, className?: string) => (
    <button
      type="button"
      role="tab"
      className={className}
      aria-selected={tab === value}
      tabIndex={tab === value ? 0 : -1}
      onClick={() => onTab(value)}
    >
      {label}
    </button>
  )
  const slotLabel = RIGHT_BAR_SLOT_OPTIONS.find(({ value }) => value === slotView)?.label ?? 'Tasks'
  return (
    <div className="segments">
      <div role="tablist" aria-label="Right bar" onKeyDown={(event) => moveAlong(event)}>
        {segment('today', 'Today')}
        {segment(slotView, slotLabel, 'slot')}
        {rightBarPanels.find('ask') && segment('ask', 'Ask')}
      </div>
      <span className="slot-menu" ref={menu}>
        <button
          type="button"
          ref={chevron}
          aria-label="Choose what this tab shows"
          data-tip="Choose what this tab shows"
          aria-haspopup="menu"
          aria-expanded={isMenuOpen}
          onClick={() => setMenuOpen(!isMenuOpen)}
        >
          <Icon of={ChevronDown} small />
        </button>
        {isMenuOpen && (
          <SlotMenu
            slotView={slotView}
            onClose={closeMenu}
            onChoose={(view) => {
              onSlotView(view)
              closeMenu()
            }}
          />
        )}
      </span>
    </div>
  )
}
