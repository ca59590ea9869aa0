import type { KeyboardEvent } from 'react'

/** For fields whose value counts when they are left. */
export function leaveOnEnter(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
  event.preventDefault()
  ;(event.target as HTMLElement).blur()
}
