import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export type HungWindow = ReturnType<typeof createHungWindow>

/**
 * Remembers whether the main window had stopped responding when the program ended. One of its tabs may be the cause,
 * and would make the window hang again at each start. In this case the page opens no tabs.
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
