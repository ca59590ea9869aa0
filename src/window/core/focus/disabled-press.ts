/**
 * The browser takes the focus from a text when the user presses a disabled button, and the words that follow are lost.
 * This often happens with the last press on a button such as "Previous", which has just been disabled. Returns the
 * function that ends this.
 */
export function keepFocusFromDisabled(): () => void {
  const press = (event: PointerEvent) => {
    if (event.target instanceof Element && event.target.closest(':disabled')) event.preventDefault()
  }
  addEventListener('pointerdown', press, true)
  return () => removeEventListener('pointerdown', press, true)
}
