import { uiController } from '#core/workspace/index.ts'

/** For a failed operation of a collection. */
export const showErrorToast = (error: unknown): void =>
  uiController.showToast(error instanceof Error ? error.message : 'Something went wrong', 'error')
