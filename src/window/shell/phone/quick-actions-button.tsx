import { BookOpen, Calendar, ListChecks, PenTool, Sparkle, Sparkles } from 'lucide-react'
import { useEffect, useRef, useState, type CSSProperties, type PointerEvent as ReactPointerEvent } from 'react'
import { uiController } from '#core/workspace/index.ts'
import { hapticLight, hapticMedium } from '#core/platform/index.ts'
import { Icon } from '#core/ui/index.ts'
import { useFloatingMenuActions } from '../launcher/use-floating-menu-actions.ts'
import { clampButtonPosition, loadButtonPosition, type FabPosition } from './button-position.ts'

/** Less is a finger that isn't still. */
const DRAG_FROM = 6

interface Drag {
  x: number
  y: number
  from: FabPosition
  /** Where it was dragged to. */
  to?: FabPosition
}

function useActions() {
  const { activeTabId, currentView, dashboardLens, ...run } = useFloatingMenuActions()
  const isReflecting = currentView === 'files' && !activeTabId && dashboardLens === 'reflect'
  return [
    { label: 'Reflect', icon: Sparkles, isActive: isReflecting, run: run.onReflect },
    { label: 'Tasks', icon: ListChecks, isActive: currentView === 'tasks', run: run.onTasks },
    { label: 'Diary', icon: BookOpen, isActive: currentView === 'diary', run: run.onDiary },
    { label: 'Daily Note', icon: Calendar, isActive: false, run: run.onDailyNote },
    { label: 'Canvas', icon: PenTool, isActive: false, run: run.onCanvas },
  ]
}

/** A button that can be put wherever it is in nobody's way. */
export function MobileQuickActionsButton({ hidden }: { hidden: boolean }) {
  const [isOpen, setOpen] = useState(false)
  const [position, setPosition] = useState(() => clampButtonPosition(loadButtonPosition()))
  const [isMoving, setMoving] = useState(false)
  const container = useRef<HTMLDivElement>(null)
  const drag = useRef<Drag>(null)
  const wasDragged = useRef(false)
  const actions = useActions()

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
          {actions.map(({ label, icon, isActive, run }, index) => (
            <button
              key={label}
              type="button"
              role="menuitem"
              className={isActive ? 'active' : ''}
              aria-label={label}
              style={{ '--place': actions.length - 1 - index } as CSSProperties}
              onClick={() => {
                void hapticLight()
                setOpen(false)
                run()
              }}
            >
              <Icon of={icon} />
            </button>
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
