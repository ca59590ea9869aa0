import { shellController } from '#core/platform/index.ts'
import { uiController } from '#core/workspace/index.ts'

/** Opens the system's file manager at a file; says when it could not. */
export async function showInFolder(path: string): Promise<void> {
  const isShown = await shellController.showInFinder(path).catch(() => false)
  if (!isShown) uiController.showToast('Could not show the file in its folder', 'error')
}
