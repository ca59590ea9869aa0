/** A note that sync has moved, by absolute paths; `newPath` is null when it was deleted. */
export interface NoteMove {
  oldPath: string
  newPath: string | null
}

const handlers = new Set<(move: NoteMove) => void>()

export const noteMoveEvents = {
  subscribe(handler: (move: NoteMove) => void): () => void {
    handlers.add(handler)
    return () => void handlers.delete(handler)
  },
  send(move: NoteMove): void {
    for (const handler of handlers) handler(move)
  },
}
