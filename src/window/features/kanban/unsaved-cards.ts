import { create } from 'zustand'
import { followPlaces, type Place } from '#core/notes/followed-places.ts'
import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'
import { appStore } from '#core/workspace/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'

type Texts = Record<string, string>

/**
 * Unsaved texts of new cards by column and board. If a text could not be added when the user left the board, or when the
 * program ended, it is there the next time.
 */
export const newCards = create<Texts>(() => ({}))

const draft = new UnsavedDraft()
let loading: Promise<void> | undefined
/** On their way to the board. */
const sent = new Set<Place & { text: string }>()

const joined = (...texts: (string | undefined)[]) => texts.filter((text) => text?.trim()).join('\n')

/** Words of protected boards are kept in no other file. */
const isKept = (place: string) => place.includes(` ${appStore.getState().vaultPath}/`) && !isLockedFilePath(place)

function keep(): void {
  const texts = { ...newCards.getState() }
  for (const { place, text } of sent) texts[place] = joined(text, texts[place])
  const kept = Object.entries(texts).filter(([place, text]) => text.trim() && isKept(place))
  draft.write(kept.length ? JSON.stringify(Object.fromEntries(kept)) : '')
}

function take(stored: string): void {
  for (const [place, text] of Object.entries(stored ? (JSON.parse(stored) as Texts) : {}))
    newCards.setState((cards) => (cards[place]?.includes(text) ? cards : { [place]: joined(text, cards[place]) }))
}

export const loadNewCards = (): Promise<void> =>
  (loading ??= draft.load('new-cards', { isFor: 'one vault', onReplaced: take }).then(() => {
    take(draft.text)
    newCards.subscribe(keep)
    followPlaces(newCards, [sent])
  }))

/** Empties the field at once, and fills it again if `add` returns false. */
export async function sendNewCard(place: string, add: (text: string) => Promise<boolean>): Promise<void> {
  const text = newCards.getState()[place] ?? ''
  const card = { place, text }
  sent.add(card)
  newCards.setState({ [place]: '' })
  const isAdded = !text.trim() || (await add(text))
  sent.delete(card)
  if (isAdded) keep()
  else newCards.setState((cards) => ({ [card.place]: joined(text, cards[card.place]) }))
}
