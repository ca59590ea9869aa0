import type { Spelling } from '#desktop/spelling/index.ts'
import type { ClickedWord } from '#shared/channels/protocol.ts'
import type { BridgeServices, Page } from '../channels/index.ts'
import { answerQuestion, listFolderForPicker } from './questions.ts'
import { pageSaved, pageSaving } from './save-pages.ts'
import type { createMenuHost } from './menu-host.ts'
import { menu, separator } from './menu-template.ts'
import { spellingItems } from './spelling-items.ts'
import type { Translate } from './tray.ts'
import type { Windows } from './windows.ts'

export interface BridgeServicesDependencies {
  spelling: Pick<Spelling, 'isMisspelled' | 'suggestions' | 'correctionsOfTyped' | 'addWord'>
  menus: ReturnType<typeof createMenuHost>
  /** Called for each request, since pages connect only after the windows exist. */
  windows(): Pick<Windows, 'byId'>
  translate(): Translate
}

/** Serves the bridge script of each page: moving the window, spelling, menus and dropped files. */
export function createBridgeServices({
  spelling,
  menus,
  windows,
  translate,
}: BridgeServicesDependencies): BridgeServices {
  const windowOf = (page: Page) => windows().byId(page.windowId)
  async function showEditMenu(page: Page, word: ClickedWord | null, editable: boolean, selected: boolean) {
    menus.popupMenu(
      page,
      menu(
        await spellingItems(page, word, spelling, translate()),
        { role: 'cut', enabled: editable && selected },
        { role: 'copy', enabled: selected },
        { role: 'paste', enabled: editable },
        separator,
        { role: 'selectAll' },
      ),
    )
  }

  return {
    'bridge:corrections': (_page, word) => spelling.correctionsOfTyped(word),
    'bridge:file-paths': async (page, variable) => {
      // The name becomes part of a script that runs in the page.
      if (!/^\w+$/.test(variable)) throw new Error('Not the name of a variable')
      return (await windowOf(page)?.pathsOf(variable)) ?? []
    },
    'bridge:window-move': (page) => windowOf(page)?.startMove(),
    'bridge:window-resize': (page, edge) => windowOf(page)?.startResize(edge),
    'bridge:menu-choice': (page, id) => menus.chooseMenuItem(page, id),
    'bridge:submenu': (page, id) => menus.loadSubmenu(page, id),
    'bridge:edit-command': (page, command) => windowOf(page)?.editCommand(command),
    'bridge:saved': pageSaved,
    'bridge:saving': pageSaving,
    'bridge:question-answer': answerQuestion,
    'bridge:path-answer': answerQuestion,
    'bridge:list-folder': (_page, folder) => listFolderForPicker(folder),
    'bridge:edit-menu': (page, { word, editable, selected }) => showEditMenu(page, word, editable, selected),
  }
}
