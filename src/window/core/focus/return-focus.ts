/**
 * For what takes the focus for a while: returns the function that gives it back to this element. The ring shows only if
 * it did before, since a key that closes a dialog would otherwise ring what was clicked long ago.
 */
export function focusReturner(element: HTMLElement | null): () => void {
  const focusVisible = element?.matches(':focus-visible') ?? false
  return () => element?.focus({ preventScroll: true, focusVisible })
}
