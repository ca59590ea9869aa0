import { consume } from './pointer.ts'
import './links.css'

export function removeFloatingMenu(selector: string): void {
  for (const menu of document.querySelectorAll(selector)) menu.remove()
}

/** At a place of the window, in pixels. The caller puts it into the page. */
export function createFloatingMenu(className: string, x: number, y: number, minWidth = 160): HTMLElement {
  removeFloatingMenu(`.${className}`)
  const menu = document.createElement('div')
  menu.className = `cm-floating-menu ${className}`
  Object.assign(menu.style, { left: `${x}px`, top: `${y}px`, minWidth: `${minWidth}px` })
  return menu
}

export function addFloatingMenuItem(menu: HTMLElement, label: string, action: () => void): void {
  const item = document.createElement('div')
  item.className = 'cm-floating-menu-item'
  item.textContent = label
  item.addEventListener('mousedown', (event) => {
    consume(event)
    menu.remove()
    action()
  })
  menu.append(item)
}

/** Removes the menu with the next press elsewhere, or Escape. */
export function dismissFloatingMenu(menu: HTMLElement): void {
  const listeners = new AbortController()
  const { signal } = listeners
  const dismiss = () => {
    menu.remove()
    listeners.abort()
  }
  // The press that opened it is still on its way.
  setTimeout(() => {
    document.addEventListener('mousedown', ({ target }) => menu.contains(target as Node) || dismiss(), { signal })
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && dismiss(), { signal })
  })
}
