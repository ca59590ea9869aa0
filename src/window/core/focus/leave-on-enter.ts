import type { FocusEvent, KeyboardEvent } from 'react'

/** For fields whose value counts when they are left. */
export function leaveOnEnter(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
  event.preventDefault()
  ;(event.target as HTMLElement).blur()
}

/**
 * Whether the user comes back to the field that gets this "blur", so that what is half typed in it isn't finished. The
 * field keeps the focus while another window is in front, and a capture gives it back.
 */
export const isLeftForNow = ({ target, relatedTarget }: FocusEvent): boolean =>
  document.activeElement === target || (relatedTarget !== null && relatedTarget.closest('.capture-card') !== null)
