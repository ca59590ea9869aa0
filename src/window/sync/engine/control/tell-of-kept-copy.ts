import { notesController, tellOfNewWords } from '#core/notes/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { noteBaseName } from '#shared/paths/index.ts'
import { isKeptCopyOf } from '../apply/kept-copy-path.ts'

/**
 * If a note is open whose conflict another device has settled, words of the user may have left it. This message says where
 * they are, once the user can see it. The editor of a note that was protected has followed the new words.
 */
export function tellOfKeptCopy(copy: string): void {
  const { tabs } = appStore.getState()
  const hasFollowed = tabs.some(({ path }) => path === copy)
  const isOpen = tabs.some(({ path }) => path !== null && isKeptCopyOf(copy, path))
  // The message has one line.
  const name = noteBaseName(copy).replace(/([0-9a-f]{8})[0-9a-f]{24}\)$/, '$1…)')
  const open = { label: 'Open', onPress: () => notesController.open(copy, 'read') }
  const tell = () =>
    isOpen && !hasFollowed
      ? uiController.showToast(`Both versions were kept. The other one is "${name}".`, 'info', open)
      : void tellOfNewWords(copy, hasFollowed ? 'This note' : null)
  if (document.hasFocus()) tell()
  else addEventListener('focus', tell, { once: true })
}
