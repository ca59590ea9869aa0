import { brainstormController } from '#core/brainstorm/index.ts'
import type { BrainstormCardInput } from '#shared/brainstorm/index.ts'
import { dashboardController, uiController } from '#core/workspace/index.ts'
import { errorText } from '#shared/result.ts'

type Result = { success: boolean; path?: string; error?: string }

async function openResult(work: Promise<Result>, source: string, state: 'existing' | 'empty'): Promise<void> {
  let result: Result
  try {
    result = await work
  } catch (error) {
    console.error('[Brainstorm] board action failed:', error)
    result = { success: false, error: errorText(error) }
  }
  if (result.success && result.path) openBoard(result.path, source, state)
  else uiController.showToast(result.error ?? 'The board could not be opened', 'error')
}

export function openBoard(path: string, source: string, state: 'existing' | 'empty' = 'existing'): void {
  brainstormController.openBoard(path, source)
  dashboardController.brainstormOpened(state)
}

const contentOf = ({ ref, text }: Pick<BrainstormCardInput, 'ref' | 'text'>) =>
  ref?.vaultPath ?? ref?.path ?? ref?.url ?? text

async function addToHome(cards: readonly BrainstormCardInput[], source: string): Promise<Result> {
  const home = await brainstormController.ensureDefaultBoard(source)
  if (!home.success) return home
  const { board } = await brainstormController.read(home.path)
  const known = new Set(board.nodes.map(contentOf))
  const missing = cards.filter((card) => !known.has(contentOf(card)))
  return missing.length ? brainstormController.addCardsToDefault(missing, source) : home
}

/** `isThere`: whether there is a home board. Only then it gets the cards, except those that it has. */
export const openHome = (source: string, isThere: boolean, cards: readonly BrainstormCardInput[] = []) =>
  openResult(
    isThere && cards.length ? addToHome(cards, source) : brainstormController.ensureDefaultBoard(source, cards),
    source,
    isThere ? 'existing' : 'empty',
  )

export const createBoard = (
  source: string,
  name = 'Untitled board',
  cards: readonly BrainstormCardInput[] = [],
): Promise<void> => openResult(brainstormController.create(name, source, cards), source, 'empty')
