import { notesController } from '#core/notes/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { noteBaseName } from '#shared/paths/index.ts'
import { isKeptCopyOf } from '../apply/kept-copy-path.ts'

/**
 * If a note is open whose conflict another device has settled, words of the user may have left it. This message says where
 * they are, once the user can see it.
 */
export function tellOfKeptCopy(copy: string): void {
  const isOpen = appStore.getState().tabs.some(({ path }) => path !== null && isKeptCopyOf(copy, path))
  if (!isOpen) return
  // The message has one line.
  const name = noteBaseName(copy).replace(/([0-9a-f]{8})[0-9a-f]{24}\)$/, '$1…)')
  const tell = () =>
    uiController.showToast(`Both versions were kept. The other one is "${name}".`, 'info', {
      label: 'Open',
      onPress: () => notesController.open(copy, 'read'),
    })
  if (document.hasFocus()) tell()
  else addEventListener('focus', tell, { once: true })
}
