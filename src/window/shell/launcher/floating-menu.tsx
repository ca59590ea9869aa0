import { Sparkle } from 'lucide-react'
import { useEffect, useRef, useState, type CSSProperties } from 'react'
import { uiController, uiStore } from '#core/workspace/index.ts'
import { onWindowEvent } from '#core/registry/window-events.ts'
import { Icon, moveAlong, useBreakpoint, useEscape } from '#core/ui/index.ts'
import { leadBackFrom } from '#core/focus/focus-trail.ts'
import { useKeysOf } from '#core/settings/index.ts'
import { CLOSED_COLUMN } from '../shell-store.ts'
import { Toolbox } from '../toolbox/toolbox.tsx'
import { menuCommands, PRIMARY_ENTRIES, SECONDARY_ENTRIES, useMenuCommand, type MenuCommand } from './menu-entries.ts'
import './floating-menu.css'

interface EntryProps {
  command: MenuCommand
  /** The entry's position, counted from the round button. */
  place: number
  isMenuOpen: boolean
  /** The entry is in the column above the button, where a tooltip below would cover the next entry. */
  isUpright?: boolean
  onPress(): void
}

function Entry({ command, place, isMenuOpen, isUpright, onPress }: EntryProps) {
  const { label, icon = command.icon, tourTarget } = command.menu
  const { isActive, shouldPulse, press } = useMenuCommand(command)
  const keys = useKeysOf(command.shortcut)
  return (
    <button
      type="button"
      role="menuitem"
      className={`${isActive ? 'active' : ''} ${shouldPulse ? 'feature-pulse-dot' : ''}`}
      aria-label={label}
      aria-current={isActive || undefined}
      data-tip={label}
      data-keys={keys || undefined}
      data-tip-side={isUpright ? 'beside' : undefined}
      data-tour-target={tourTarget}
      style={{ '--place': place } as CSSProperties}
      onPointerEnter={(event) => isMenuOpen && event.currentTarget.focus({ preventScroll: true })}
      onClick={() => {
        // Under the pointer the entry stays, so that a second click leads back.
        onPress()
        press()
      }}
    >
      {icon && <Icon of={icon} />}
      <span>{label}</span>
    </button>
  )
}

/** The round button in the corner of the page, with its menu. */
export function FloatingMenu() {
  const [isOpen, setOpen] = useState(false)
  const [isToolboxOpen, setToolboxOpen] = useState(false)
  const [isHovered, setHovered] = useState(false)
  const { isDesktop } = useBreakpoint()
  const isBarOpen = uiStore((state) => state.rightBarOpen)
  const barWidth = uiStore((state) => state.rightBarWidth)
  const column = !isDesktop ? 0 : isBarOpen ? barWidth : CLOSED_COLUMN
  const keys = useKeysOf('shortcuts.yorvMenu')
  const anchor = useRef<HTMLDivElement>(null)
  const menu = useRef<HTMLDivElement>(null)

  useEffect(
    () =>
      onWindowEvent('toggle-yorv-menu', () => {
        setOpen((open) => !open)
        setToolboxOpen(false)
      }),
    [],
  )
  useEffect(
    () =>
      onWindowEvent('yorv:open-toolbox', () => {
        setOpen(false)
        setHovered(false)
        setToolboxOpen(true)
      }),
    [],
  )
  useEscape(anchor, isOpen, () => setOpen(false))
  // Not a layout effect: React would give the focus back to an entry that stays, since the pointer is there.
  useEffect(() => {
    const entries = menu.current
    if (!isOpen || !entries) return
    // Under the pointer that opened it, a ring and a tooltip would mark an entry that nobody chose.
    const focusVisible = !anchor.current?.matches(':hover')
    entries.querySelector('button')?.focus({ preventScroll: true, focusVisible })
    const stop = new AbortController()
    const leave = (event: MouseEvent) => !anchor.current?.contains(event.target as Node) && setOpen(false)
    addEventListener('mousedown', leave, { signal: stop.signal, capture: true })
    return () => {
      stop.abort()
      // The entries stay while the pointer is there.
      if (entries.contains(document.activeElement)) leadBackFrom(entries)
    }
  }, [isOpen])

  const toggle = () => {
    setOpen(!isOpen)
    setToolboxOpen(false)
    uiController.floatingMenuToggled(!isOpen)
  }
  const isShown = !isToolboxOpen && (isOpen || isHovered)
  const draw = (ids: readonly string[]) =>
    menuCommands(ids).map((command, index, all) => (
      <Entry
        key={command.id}
        command={command}
        place={all.length - 1 - index}
        isMenuOpen={isOpen}
        isUpright={ids === PRIMARY_ENTRIES}
        onPress={() => setOpen(false)}
      />
    ))
  return (
    <div
      className={`floating-menu ${isOpen ? 'open' : ''} ${isDesktop && !isBarOpen ? 'in-column' : ''}`}
      ref={anchor}
      style={{ '--column': `${column}px` } as CSSProperties}
    >
      <Toolbox open={isToolboxOpen} onClose={() => setToolboxOpen(false)} anchor={anchor} />
      <div
        // What is typed next is for the text or for what an entry opens, and never for the menu's buttons.
        onMouseDown={(event) => event.preventDefault()}
        onPointerEnter={() => setHovered(true)}
        onPointerLeave={() => setHovered(false)}
      >
        {isShown && (
          <div role="menu" aria-label="Quick actions" ref={menu} onKeyDown={(event) => moveAlong(event)}>
            <div className="primary" role="presentation">
              {draw(PRIMARY_ENTRIES)}
            </div>
            {isOpen && (
              <div className="secondary" role="presentation">
                {draw(SECONDARY_ENTRIES)}
              </div>
            )}
          </div>
        )}
        <button
          type="button"
          className="launcher"
          aria-label="Quick actions"
          aria-haspopup="menu"
          aria-expanded={isOpen}
          data-tip="Quick Actions"
          data-keys={keys}
          data-tour-target="floating-menu"
          onClick={toggle}
        >
          <Icon of={Sparkle} />
        </button>
      </div>
    </div>
  )
}
