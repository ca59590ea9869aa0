import { waitingText } from '#shared/files/index.ts'
import { errorCode, errorText, type IpcResult } from '#shared/result.ts'
import { finishBeforeLeaving, tryLater } from '../lib/finish-before-leaving.ts'
import { displayName } from '../note-files/note-titles.ts'
import { uiController } from '../workspace/ui-controller.ts'

const RETRY_DELAY_MS = 10_000

/**
 * Saves a file for a note. While the disk is away, fails or has no room, the user is told so, and the file waits for it.
 * `thing` is what the user calls the file.
 */
export async function savePatiently<Saved extends object>(
  notePath: string,
  thing: string,
  save: () => Promise<IpcResult<Saved>>,
): Promise<IpcResult<Saved>> {
  const attempt = () => {
    const saving = save().catch((error) => {
      return { success: false, error: errorText(error), code: errorCode(error) } as IpcResult<Saved>
    })
    return finishBeforeLeaving(saving, `a ${thing} in "${displayName(notePath)}"`)
  }
  let saved = await attempt()
  let told = ''
  for (;;) {
    const waiting = saved.success ? undefined : waitingText(notePath, saved, thing)
    if (!waiting) return saved
    if (waiting !== told) uiController.showToast(waiting, 'error')
    told = waiting
    saved = await tryLater(attempt, RETRY_DELAY_MS)
  }
}
