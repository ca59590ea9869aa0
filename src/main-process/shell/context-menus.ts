import { readdir } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import type { EventName, EventPayload } from '#shared/channels'
import { isAtOrBelow, isMarkdownNotePath, stripLockedSuffix } from '#shared/paths/index.ts'
import type { Page } from '../channels/types.ts'
import type { MainTranslator } from '../settings/index.ts'
import type { Context } from './context.ts'
import { menu, type MenuItem, separator } from './menu-template.ts'
import { type MenuSpelling, spellingItems } from './spelling-items.ts'

export type Protection = 'none' | 'unlocked' | 'locked'

interface Given extends Pick<Context, 'channels' | 'desktop' | 'getVaultPath'> {
  translate: MainTranslator['translate']
  spelling: MenuSpelling
  /** Shows a menu in the page, at the last position of the pointer. */
  popupMenu(page: Page, items: MenuItem[]): void
}

const toSlashes = (path: string) => path.replaceAll('\\', '/')

/** Shows the context menus of windows. Each item sends its command to the page that asked for the menu. */
export function registerContextMenuHandlers({
  channels,
  desktop,
  translate,
  spelling,
  getVaultPath,
  popupMenu: popup,
}: Given) {
  const item = (key: string, click: () => void, more: Partial<MenuItem> = {}): MenuItem => ({
    label: translate(key),
    click,
    ...more,
  })

  /** Boards and drawings have no text to export. */
  function exportMenu(path: string, choose: (command: string) => () => void): MenuItem[] {
    if (!isMarkdownNotePath(stripLockedSuffix(path))) return []
    const submenu = [
      item('menu.exportPdf', choose('export-pdf')),
      item('menu.exportHtml', choose('export-html')),
      item('menu.exportMarkdown', choose('export-markdown')),
      separator,
      item('menu.print', choose('print')),
    ]
    return [{ label: translate('contextMenu.export'), submenu }]
  }

  const sender =
    <Name extends Extract<EventName, `${string}-menu-command`>>(page: Page, event: Name) =>
    (...payload: EventPayload<Name>) =>
    () =>
      page.send(event, ...payload)

  /** A submenu with the vault and its folders, except those that contain the entries already or can't take them. */
  async function moveMenu(
    label: string,
    entries: string[],
    choose: (command: string) => () => void,
  ): Promise<MenuItem | false> {
    const vault = toSlashes(getVaultPath() ?? '')
    if (!vault) return false
    const paths = entries.map(toSlashes)
    const isTarget = (folder: string) =>
      paths.some((path) => dirname(path) !== folder) && !paths.some((path) => isAtOrBelow(folder, path))
    // If neither the vault nor one of its top folders is a target, no folder below is one.
    if (!isTarget(vault) && !(await foldersIn(vault)).some(isTarget)) return false
    const submenu = async () => {
      const order = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
      const inOrder = (await foldersBelow(vault)).sort(order.compare)
      return [vault, ...inOrder].filter(isTarget).map((folder) => ({
        label: toSlashes(relative(vault, folder)) || translate('contextMenu.vaultRoot'),
        click: choose(`move-to:${folder}`),
      }))
    }
    return { label, submenu }
  }

  async function treeMenu(page: Page, path: string, isFolder: boolean, state?: Protection): Promise<MenuItem[]> {
    const isLockFile = path.toLowerCase().endsWith('.yorv-lock')
    const protection = state ?? (isLockFile ? 'locked' : 'none')
    const isProtected = isLockFile || (isFolder && protection !== 'none')
    const isVault = toSlashes(path) === toSlashes(getVaultPath() ?? '')
    const locked = protection === 'locked'
    const send = sender(page, 'context-menu-command')
    const choose = (command: string) => send({ command, path })
    const plain = (label: string, command: string): MenuItem => ({ label, click: choose(command) })
    const parent = toSlashes(dirname(path))
    const moveTo = !isVault && (await moveMenu(translate('contextMenu.moveTo'), [path], choose))
    const removeProtection = plain('Remove password protection...', 'remove-protection')

    const folderItems = [
      !locked && item('contextMenu.newFolder', choose('new-folder')),
      !locked && !isVault && item('contextMenu.changeFolderIcon', choose('change-folder-icon')),
      locked && plain('Unlock protected folder...', 'open-protected'),
      protection === 'unlocked' && plain('Lock protected folder', 'lock-protected'),
      isProtected && removeProtection,
    ]
    const lockedFileItems = [plain('Open protected item...', 'open-protected'), removeProtection]
    const fileItems = [
      item('contextMenu.openInNewTab', choose('open-new-tab')),
      isProtected && plain('Lock protected item', 'lock-protected'),
      isProtected && removeProtection,
      separator,
      item('contextMenu.splitRight', choose('split-right')),
      item('contextMenu.splitDown', choose('split-down')),
    ]
    return menu(
      !(isFolder && locked) &&
        item('contextMenu.newNote', send({ command: 'new-note', path: isFolder ? path : parent })),
      ...(isFolder ? folderItems : isProtected && locked ? lockedFileItems : fileItems),
      !isFolder &&
        !isProtected && [
          separator,
          item('contextMenu.moveToActive', choose('move-to-active')),
          item('contextMenu.moveToIdle', choose('move-to-idle')),
          separator,
          item('contextMenu.bookmark', choose('toggle-bookmark')),
          separator,
          ...exportMenu(path, choose),
        ],
      separator,
      !isProtected && !isVault && plain('Protect with password...', 'protect-path'),
      separator,
      item('contextMenu.rename', choose('rename')),
      moveTo,
      { ...item('contextMenu.delete', choose('delete')), danger: true },
      separator,
      item('contextMenu.showInFinder', choose('show-in-finder')),
      item('contextMenu.copyFilePath', choose('copy-file-path')),
      item('contextMenu.copyFileName', choose('copy-file-name')),
    )
  }

  channels.handle('show-context-menu', async (page, path, isFolder, protection) =>
    popup(page, await treeMenu(page, path, isFolder, protection)),
  )

  channels.handle('show-multi-context-menu', async (page, paths) => {
    const count = paths.length
    const send = sender(page, 'multi-context-menu-command')
    const choose = (command: string) => send({ command, paths })
    const counted = (key: string, click: () => void): MenuItem => ({ label: translate(key, { count }), click })
    popup(
      page,
      menu(
        counted('contextMenu.newFolderWithSelection', choose('new-folder-with-selection')),
        await moveMenu(translate('contextMenu.moveItemsTo', { count }), paths, choose),
        separator,
        counted('contextMenu.bookmarkItems', choose('bookmark')),
        separator,
        { ...counted('contextMenu.deleteItems', choose('delete')), danger: true },
      ),
    )
  })

  channels.handle('show-tab-context-menu', (page, tabId, path, pinned, options) => {
    const send = sender(page, 'tab-context-menu-command')
    const choose = (command: string) => send({ command, tabId, path })
    popup(
      page,
      menu(
        item(pinned ? 'contextMenu.unpinTab' : 'contextMenu.pinTab', choose('toggle-pin')),
        separator,
        item('contextMenu.closeTab', choose('close-tab'), { enabled: !pinned }),
        item('contextMenu.closeAllTabs', choose('close-all')),
        item('contextMenu.closeOthers', choose('close-others')),
        item('contextMenu.closeToRight', choose('close-right')),
        Boolean(path) && [
          separator,
          item('contextMenu.rename', choose('rename')),
          separator,
          item('contextMenu.splitRight', choose('split-right')),
          item('contextMenu.splitDown', choose('split-down')),
          ...(options?.inSplit ? [item('contextMenu.moveToOtherPane', choose('move-to-other-pane'))] : []),
          separator,
          item('contextMenu.bookmark', choose('toggle-bookmark')),
          separator,
          ...exportMenu(path ?? '', choose),
          separator,
          item('contextMenu.showInFinder', choose('show-in-finder')),
          item('contextMenu.copyFilePath', choose('copy-file-path')),
          item('contextMenu.copyFileName', choose('copy-file-name')),
          separator,
          { ...item('contextMenu.deleteNote', choose('delete-note')), danger: true },
        ],
      ),
    )
  })

  channels.handle('show-editor-context-menu', async (page, options) =>
    popup(
      page,
      menu(
        await spellingItems(page, options?.word, spelling, translate),
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        options?.canExtractToNewNote && [
          separator,
          item(
            'contextMenu.extractToNewNote',
            sender(page, 'editor-context-menu-command')({ command: 'extract-selection-to-new-note' }),
          ),
        ],
        separator,
        { role: 'selectAll' },
      ),
    ),
  )

  channels.handle('show-wikilink-context-menu', (page, { exists, notePath, noteName }) => {
    const send = sender(page, 'wikilink-context-menu-command')
    popup(
      page,
      exists && notePath
        ? [
            item('contextMenu.openInNewTab', send({ command: 'open-new-tab', notePath, noteName })),
            separator,
            item('contextMenu.showInFinder', () => desktop.showInFolder(notePath)),
          ]
        : [
            {
              label: translate('contextMenu.createNote', { name: noteName }),
              click: send({ command: 'create-note', notePath: null, noteName }),
            },
          ],
    )
  })
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    console.error('[ContextMenu] Error getting folders:', error)
    return []
  })
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => toSlashes(join(folder, name)))
}

async function foldersBelow(folder: string): Promise<string[]> {
  const found = (await foldersIn(folder)).map(async (path) => [path, ...(await foldersBelow(path))])
  return (await Promise.all(found)).flat()
}
