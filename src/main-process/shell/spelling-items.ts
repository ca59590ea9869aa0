import type { Spelling } from '#desktop/spelling/index.ts'
import type { ClickedWord } from '#shared/channels/protocol.ts'
import type { Page } from '../channels/index.ts'
import { type MenuItem, separator } from './menu-template.ts'
import type { Translate } from './tray.ts'

export type MenuSpelling = Pick<Spelling, 'isMisspelled' | 'suggestions' | 'addWord'>

const MOST_SUGGESTIONS = 5

/** The menu items that correct a misspelled word in a page's text; none if the word is right. */
export async function spellingItems(
  page: Page,
  clicked: ClickedWord | null | undefined,
  spelling: MenuSpelling,
  translate: Translate,
): Promise<MenuItem[]> {
  if (!clicked || !(await spelling.isMisspelled(clicked.word, clicked.around))) return []
  const { word } = clicked
  const suggestions = (await spelling.suggestions(word, clicked.around)).slice(0, MOST_SUGGESTIONS)
  return [
    { label: `“${word}”`, enabled: false },
    separator,
    ...(suggestions.length
      ? suggestions.map((label) => ({ label, click: () => page.tellBridge('bridge:replace-word', label) }))
      : [{ label: translate('contextMenu.noSuggestions') || 'No suggestions', enabled: false }]),
    separator,
    {
      label: translate('contextMenu.addToDictionary') || 'Add to Dictionary',
      click: () => void spelling.addWord(word),
    },
    separator,
  ]
}
