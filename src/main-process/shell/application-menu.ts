import type { Page } from '../channels/types.ts'
import { type MenuItem, separator } from './menu-template.ts'
import type { Translate } from './tray.ts'

export interface ApplicationMenuDependencies {
  translate: Translate
  platform: string
  focusedPage(): Page | null
  /** Missing when there is no page to read. */
  learnMore?: () => void
}

/** The program's menu bar. Each command goes to the page that has the focus. */
export function applicationMenu({
  translate,
  platform,
  focusedPage,
  learnMore,
}: ApplicationMenuDependencies): MenuItem[] {
  const mac = platform === 'darwin'
  const submenu = (key: string, ...items: MenuItem[]): MenuItem => ({ label: translate(key), submenu: items })
  const roles = (...names: NonNullable<MenuItem['role']>[]) => names.map((role): MenuItem => ({ role }))
  const exportAs = (key: string, kind: 'pdf' | 'html' | 'markdown'): MenuItem => ({
    label: translate(key),
    click: () => focusedPage()?.send('trigger-export', kind),
  })

  const program: MenuItem = {
    label: 'Yorv',
    submenu: [
      { role: 'about' },
      separator,
      {
        label: translate('menu.settings'),
        accelerator: 'CmdOrCtrl+,',
        click: () => focusedPage()?.send('open-settings'),
      },
      separator,
      { role: 'quit' },
    ],
  }

  return [
    ...(mac ? [program] : []),
    submenu(
      'menu.file',
      {
        label: translate('menu.newNote'),
        accelerator: 'CmdOrCtrl+N',
        click: () => focusedPage()?.send('context-menu-command', { command: 'new-note' }),
      },
      separator,
      submenu(
        'menu.export',
        exportAs('menu.exportPdf', 'pdf'),
        exportAs('menu.exportHtml', 'html'),
        exportAs('menu.exportMarkdown', 'markdown'),
      ),
      separator,
      {
        label: translate('menu.closeTab'),
        accelerator: 'CmdOrCtrl+W',
        click: () => focusedPage()?.send('trigger-close-active-tab'),
      },
      { label: translate('menu.closeWindow'), accelerator: 'CmdOrCtrl+Shift+W', role: 'close' },
    ),
    submenu(
      'menu.edit',
      ...roles('undo', 'redo'),
      separator,
      ...roles('cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'),
    ),
    submenu(
      'menu.view',
      ...roles('reload', 'forceReload', 'toggleDevTools'),
      separator,
      ...roles('resetZoom', 'zoomIn', 'zoomOut'),
      separator,
      ...roles('togglefullscreen'),
    ),
    submenu('menu.window', ...roles('minimize', 'zoom', 'close')),
    ...(learnMore ? [submenu('menu.help', { label: translate('menu.learnMore'), click: learnMore })] : []),
  ]
}
