import { brainstormController, type BrainstormCardInput } from '#core/brainstorm/index.ts'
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

/** `isThere`: whether there is a home board, which only then gets the cards. */
export const openHome = (source: string, isThere: boolean, cards: readonly BrainstormCardInput[] = []) =>
  openResult(
    isThere && cards.length
      ? brainstormController.addCardsToDefault(cards, source)
      : brainstormController.ensureDefaultBoard(source, cards),
    source,
    isThere ? 'existing' : 'empty',
  )

export const createBoard = (
  source: string,
  name = 'Untitled board',
  cards: readonly BrainstormCardInput[] = [],
): Promise<void> => openResult(brainstormController.create(name, source, cards), source, 'empty')
