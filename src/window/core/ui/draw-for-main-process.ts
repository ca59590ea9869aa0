import {
  MENU_EVENT,
  QUESTION_EVENT,
  type BridgeMenuItem,
  type MenuRequest,
  type QuestionRequest,
} from '#shared/channels/protocol.ts'
import { holdKeysWhile } from '../focus/typed-ahead.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { askQuestion } from './parts/dialog.tsx'
import { showMenu, type MenuEntry } from './parts/menu.tsx'

/** The main process sends standard commands without a label. */
const commands: Record<string, [label: string, keys?: string]> = {
  undo: ['Undo', 'Ctrl+Z'],
  redo: ['Redo', 'Ctrl+Shift+Z'],
  cut: ['Cut', 'Ctrl+X'],
  copy: ['Copy', 'Ctrl+C'],
  paste: ['Paste', 'Ctrl+V'],
  pasteAndMatchStyle: ['Paste and Match Style', 'Ctrl+Shift+V'],
  delete: ['Delete'],
  selectAll: ['Select All', 'Ctrl+A'],
  reload: ['Reload'],
  forceReload: ['Force Reload'],
  togglefullscreen: ['Toggle Full Screen', 'F11'],
  minimize: ['Minimize'],
  zoom: ['Zoom'],
  close: ['Close'],
}

const mac = navigator.platform.startsWith('Mac')
const command = mac ? '⌘' : 'Ctrl'

const entriesOf = (items: BridgeMenuItem[], request: Pick<MenuRequest, 'choose' | 'loadSubmenu'>): MenuEntry[] =>
  items.map((item) => {
    if (item.separator) return 'line'
    const [name, keys] = commands[item.role ?? ''] ?? []
    return {
      label: item.label || name || '',
      keys: item.accelerator?.replace(/CmdOrCtrl|CommandOrControl/i, command) ?? keys?.replace('Ctrl', command),
      danger: item.danger,
      disabled: !item.enabled,
      entries: item.hasLateSubmenu
        ? async () => entriesOf(await request.loadSubmenu(item), request)
        : item.submenu && entriesOf(item.submenu, request),
      run() {
        const chosen = request.choose(item)
        // The command may open a text field, for example for a new name, into which the user types at once.
        if (chosen) holdKeysWhile(chosen)
      },
    }
  })

/** Draws the menus and questions of the main process, so that they look like the rest of the window. */
export function drawForMainProcess(): () => void {
  const stop = new AbortController()
  const listen = <Detail>(name: string, draw: (detail: Detail) => void) =>
    addEventListener(name, (event) => draw((event as CustomEvent<Detail>).detail), { signal: stop.signal })

  listen<MenuRequest>(MENU_EVENT, ({ items, x, y, ...request }) => {
    void showMenu(entriesOf(items, request), { clientX: x, clientY: y })
  })
  listen<QuestionRequest>(QUESTION_EVENT, ({ title, message, buttons, isDangerous, signal, answer }) => {
    const last = isDangerous ? ('danger' as const) : ('main' as const)
    // The first button also cancels, so it stands where other dialogs have "Cancel".
    const shown = buttons.map((label, number) => ({
      label,
      kind: number === buttons.length - 1 ? last : ('plain' as const),
    }))
    void askQuestion({ title, text: message, buttons: shown, escape: 0, signal }).then(answer)
  })
  findAppBridge()?.markDrawingQuestions?.()
  return () => stop.abort()
}
