import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export type HungWindow = ReturnType<typeof createHungWindow>

/**
 * Remembers whether the main window had stopped answering when the program ended, however it ended: what hangs it may
 * lie in one of its tabs, and would hang it again at each start. The page opens none of them while it is told so.
 */
export function createHungWindow(dataFolder: string) {
  const file = join(dataFolder, 'window-hung')
  return {
    wasHung: () => existsSync(file),
    set(isHung: boolean) {
      try {
        if (isHung) writeFileSync(file, '')
        else rmSync(file, { force: true })
      } catch (error) {
        console.warn('[Main] Could not note whether the window answers:', error)
      }
    },
  }
}
