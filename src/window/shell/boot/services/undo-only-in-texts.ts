/**
 * The browser undoes the last typing of the page, even if the focus is on a button: Ctrl+Z after a click on a task would
 * take words out of the open note. This cancels an undo or redo while no text has the focus. The key press itself is not
 * cancelled, since drawings and shortcuts use it.
 */
export function undoOnlyInTexts(): void {
  addEventListener(
    'beforeinput',
    (event) => {
      if (!event.inputType.startsWith('history') || document.activeElement?.matches(':read-write')) return
      event.preventDefault()
      // Otherwise the editor would undo its own last step.
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
}
