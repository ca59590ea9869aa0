const isText = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement &&
  !target.closest('a[href]') &&
  (target.isContentEditable || target.matches('input, textarea'))

/**
 * On Linux the middle button pastes what is selected in any program, and wherever it is released, the text that has
 * the focus gets it: also the note that comes forward when a tab is closed. A press that did something pastes nothing.
 */
export function pasteOnlyIntoTexts(): void {
  let press: MouseEvent | undefined
  addEventListener('mousedown', (event) => (press = event), { capture: true })
  addEventListener(
    'mouseup',
    (event) => {
      if (event.button === 1 && (press?.defaultPrevented || !isText(event.target))) event.preventDefault()
    },
    { capture: true },
  )
}
