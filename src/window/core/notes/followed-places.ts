import type { StoreApi } from 'zustand'
import { pathAfterMove } from '#shared/paths/index.ts'
import { openEditorRegistry, type PathMove } from '../note-files/open-editor-registry.ts'

/** Names a field, and ends with the path of the file that gets its text. */
export interface Place {
  place: string
}

function placeAfterMove(place: string, { from, to }: PathMove): string {
  const at = place.indexOf(` ${from}`) + 1
  return at ? place.slice(0, at) + pathAfterMove(place.slice(at), from, to) : place
}

/** Texts that are typed for a file go with it when it is renamed or moved. Another file may get the old name. */
export function followPlaces<Text>(texts: StoreApi<Record<string, Text>>, others: readonly Set<Place>[]): void {
  const follow = (move: PathMove) => {
    for (const places of others) for (const one of places) one.place = placeAfterMove(one.place, move)
    const before = Object.entries(texts.getState())
    const moved = before.map(([place, text]) => [placeAfterMove(place, move), text] as const)
    if (moved.some(([place], at) => place !== before[at]![0])) texts.setState(Object.fromEntries(moved), true)
  }
  openEditorRegistry.register({
    path: () => null,
    pause() {},
    flush: async () => {},
    rename: (from, to) => follow({ from, to }),
  })
}
