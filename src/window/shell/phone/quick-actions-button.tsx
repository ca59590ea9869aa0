import { Sparkle } from 'lucide-react'
import { useEffect, useRef, useState, type CSSProperties, type PointerEvent as ReactPointerEvent } from 'react'
import { uiController } from '#core/workspace/index.ts'
import { hapticLight, hapticMedium } from '#core/platform/index.ts'
import { Icon } from '#core/ui/index.ts'
import { menuCommands, QUICK_ACTIONS, useMenuCommand, type MenuCommand } from '../launcher/menu-entries.ts'
import { clampButtonPosition, loadButtonPosition, type FabPosition } from './button-position.ts'

/** In pixels. A shorter movement is a tap. */
const DRAG_FROM = 6

interface Drag {
  x: number
  y: number
  from: FabPosition
  /** The position to which the button was dragged. */
  to?: FabPosition
}

interface ActionProps {
  command: MenuCommand
  /** The entry's position, counted from the round button. */
  place: number
  onPress(): void
}

function Action({ command, place, onPress }: ActionProps) {
  const { isActive, press } = useMenuCommand(command)
  return (
    <button
      type="button"
      role="menuitem"
      className={isActive ? 'active' : ''}
      aria-label={command.menu.label}
      style={{ '--place': place } as CSSProperties}
      onClick={() => {
        void hapticLight()
        onPress()
        press()
      }}
    >
      {command.icon && <Icon of={command.icon} />}
    </button>
  )
}

/** The round button with quick actions. The user can drag it to any place. */
export function MobileQuickActionsButton({ hidden }: { hidden: boolean }) {
  const [isOpen, setOpen] = useState(false)
  const [position, setPosition] = useState(() => clampButtonPosition(loadButtonPosition()))
  const [isMoving, setMoving] = useState(false)
  const container = useRef<HTMLDivElement>(null)
  const drag = useRef<Drag>(null)
  const wasDragged = useRef(false)

  useEffect(() => {
    const fit = () => setPosition(clampButtonPosition)
    addEventListener('resize', fit)
    return () => removeEventListener('resize', fit)
  }, [])
  useEffect(() => {
    if (!isOpen) return
    const leave = (event: PointerEvent) => !container.current?.contains(event.target as Node) && setOpen(false)
    addEventListener('pointerdown', leave)
    return () => removeEventListener('pointerdown', leave)
  }, [isOpen])

  function press(event: ReactPointerEvent<HTMLButtonElement>) {
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { x: event.clientX, y: event.clientY, from: position }
    wasDragged.current = false
  }
  function move({ clientX, clientY }: ReactPointerEvent) {
    const current = drag.current
    if (!current) return
    const [right, down] = [clientX - current.x, clientY - current.y]
    if (!current.to && Math.hypot(right, down) < DRAG_FROM) return
    current.to = clampButtonPosition({ right: current.from.right - right, bottom: current.from.bottom - down })
    setMoving(true)
    setPosition(current.to)
  }
  function release() {
    const to = drag.current?.to
    if (to) {
      wasDragged.current = true
      uiController.saveMobileFabPosition(to)
    }
    drag.current = null
    setMoving(false)
  }
  function toggle() {
    if (wasDragged.current) {
      wasDragged.current = false
      return
    }
    void (isOpen ? hapticLight() : hapticMedium())
    setOpen(!isOpen)
  }
  return (
    <div
      ref={container}
      className={`phone-quick-actions ${isOpen || isMoving ? 'awake' : ''}`}
      style={{ right: position.right, bottom: position.bottom }}
      data-fab-drag
      inert={hidden}
    >
      {isOpen && (
        <div role="menu" aria-label="Quick actions">
          {menuCommands(QUICK_ACTIONS).map((command, index, all) => (
            <Action key={command.id} command={command} place={all.length - 1 - index} onPress={() => setOpen(false)} />
          ))}
        </div>
      )}
      <button
        type="button"
        className="main"
        aria-label="Quick actions"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={release}
        onPointerCancel={release}
        onClick={toggle}
      >
        <Icon of={Sparkle} />
      </button>
    </div>
  )
}
