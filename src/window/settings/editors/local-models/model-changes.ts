const listeners = new Set<() => void>()

/** Called whenever another suggestion model, or none, is ready: whoever uses the model must ask for its state again. */
export function onSuggestionModelChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function announceSuggestionModelChange(): void {
  for (const listener of listeners) listener()
}
