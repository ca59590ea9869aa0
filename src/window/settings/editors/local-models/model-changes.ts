const listeners = new Set<() => void>()

/**
 * Calls the listener when another suggestion model is ready, or none. Code that uses the model must then ask for its
 * state again.
 */
export function onSuggestionModelChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function announceSuggestionModelChange(): void {
  for (const listener of listeners) listener()
}
