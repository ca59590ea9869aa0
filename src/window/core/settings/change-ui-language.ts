import { shellController } from '../platform/shell-controller.ts'
import { setUiLanguage } from '../language/index.ts'
import { rememberLook } from './first-look.ts'

/** Switches this window and the menus of the main process to the chosen language. */
export async function changeUiLanguage(choice: string): Promise<void> {
  shellController.changeLanguage(await setUiLanguage(choice))
  rememberLook()
}
