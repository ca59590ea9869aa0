import { useEffect, useRef, type ReactNode } from 'react'
import { activePath, appStore, uiStore } from '#core/workspace/index.ts'

const close = () => uiStore.getState().setDrawer(null)

/**
 * Shows a side bar over a narrow window. It closes on Escape, a click beside it, and when the user opens something from
 * it.
 */
export function SideDrawer({ fromEnd, children }: { fromEnd?: boolean; children: ReactNode }) {
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!panel.current!.contains(document.activeElement)) panel.current!.focus()
    const press = ({ key, target, defaultPrevented }: KeyboardEvent) => {
      // Fields, menus and dialogs handle the key themselves.
      const isTaken = (target as Element).closest?.('input, textarea, [role="menu"], [role="dialog"]')
      if (key === 'Escape' && !isTaken && !defaultPrevented) close()
    }
    // The drawer would cover the text in which the user writes.
    const leave = ({ target }: FocusEvent) => void ((target as Element).closest?.('.window-frame > .main') && close())
    addEventListener('keydown', press)
    addEventListener('focusin', leave)
    const stopFollowing = appStore.subscribe((now, before) => {
      const isElsewhere = now.activeTabId !== before.activeTabId || now.currentView !== before.currentView
      if (isElsewhere || activePath(now) !== activePath(before)) close()
    })
    return () => {
      removeEventListener('keydown', press)
      removeEventListener('focusin', leave)
      stopFollowing()
    }
  }, [])
  return (
    <div
      className={`side-drawer ${fromEnd ? 'from-end' : ''}`}
      onClick={(event) => event.target === event.currentTarget && close()}
    >
      <div ref={panel} tabIndex={-1}>
        {children}
      </div>
    </div>
  )
}
