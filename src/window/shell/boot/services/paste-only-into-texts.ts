const isLink = (target: EventTarget | null): boolean => target instanceof Element && target.closest('a[href]') !== null

const isText = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && !isLink(target) && (target.isContentEditable || target.matches('input, textarea'))

/**
 * On Linux the middle button pastes what is selected in any program, and wherever it is released, the text that has
 * the focus gets it: also the note that comes forward when a tab is closed. A press that did something pastes nothing.
 */
export function pasteOnlyIntoTexts(): void {
  let press: MouseEvent | undefined
  const keepOut = (event: MouseEvent) => {
    if (event.button === 1 && (press?.defaultPrevented || !isText(event.target))) event.preventDefault()
  }
  addEventListener('mousedown', (event) => (press = event), { capture: true })
  addEventListener('mouseup', keepOut, { capture: true })
  // Firefox pastes only after this one, by which browsers open links as well.
  addEventListener('auxclick', (event) => isLink(event.target) || keepOut(event), { capture: true })
}
