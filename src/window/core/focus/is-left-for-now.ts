import type { FocusEvent } from 'react'

/**
 * Whether the user comes back to the field that gets this "blur", so that what is half typed in it isn't finished. The
 * field keeps the focus while another window is in front, and a capture gives it back.
 */
export const isLeftForNow = ({ target, relatedTarget }: FocusEvent): boolean =>
  document.activeElement === target || (relatedTarget !== null && relatedTarget.closest('.capture-card') !== null)
