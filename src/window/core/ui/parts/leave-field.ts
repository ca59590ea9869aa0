import type { KeyboardEvent } from 'react'

/** Fields are saved when they are left. A dialog that closes by itself takes them away before. */
export const leaveField = (): void => (document.activeElement as HTMLElement | null)?.blur()

/** For fields whose value counts when they are left. */
export function leaveOnEnter(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
  event.preventDefault()
  ;(event.target as HTMLElement).blur()
}
