const listeners = new Set<() => void>()

/** Called when another suggestion model, or none, is ready: callers that use the model must ask for its state again. */
export function onSuggestionModelChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function announceSuggestionModelChange(): void {
  for (const listener of listeners) listener()
}
