import { place } from './place.ts'
import './tooltip.css'

const wait = 450

/**
 * Starts the one tooltip of the window. It shows `data-tip` and `data-keys` of the hovered or focused element, so that
 * thousands of rows need no state of their own. Returns the function that removes it.
 */
export function startTooltips(root: Document): () => void {
  const tip = root.createElement('div')
  tip.className = 'tooltip'
  tip.popover = 'manual'
  tip.setAttribute('role', 'presentation')
  root.body.append(tip)
  const stop = new AbortController()
  let owner: Element | null = null
  let timer = 0

  const hide = () => {
    clearTimeout(timer)
    owner = null
    if (tip.matches(':popover-open')) tip.hidePopover()
  }
  const show = (element: HTMLElement) => {
    if (!element.isConnected || element.getAttribute('aria-expanded') === 'true') return
    tip.textContent = element.dataset.tip ?? ''
    if (element.dataset.keys) {
      const keys = root.createElement('kbd')
      const text = root.createElement('bdi')
      text.dir = 'ltr'
      text.textContent = element.dataset.keys
      keys.append(text)
      tip.append(keys)
    }
    tip.showPopover()
    const { left, right, top, bottom } = element.getBoundingClientRect()
    if (element.dataset.tipSide !== 'beside') return place(tip, { left, right, top, bottom }, 'middle')
    const middle = (top + bottom - tip.offsetHeight) / 2 + 5
    place(tip, { left: left - 8, right: right + 8, top: middle, bottom: middle }, 'beside')
  }
  const reach = (event: Event) => {
    const element = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-tip]') : null
    if (element === owner) return
    // Moving along a toolbar shows the next tooltip without a delay.
    const delay = tip.matches(':popover-open') ? 0 : wait
    hide()
    if (!element) return
    if (event.type === 'focusin' && !element.matches(':focus-visible')) return
    owner = element
    timer = window.setTimeout(show, delay, element)
  }
  const options = { capture: true, passive: true, signal: stop.signal }
  root.addEventListener('pointerover', reach, options)
  root.addEventListener('focusin', reach, options)
  for (const end of ['pointerdown', 'keydown', 'wheel', 'focusout']) root.addEventListener(end, hide, options)
  root.documentElement.addEventListener('pointerleave', hide, options)
  return () => {
    hide()
    stop.abort()
    tip.remove()
  }
}
