import { existsSync, readdirSync, statSync, type Dirent } from 'node:fs'
import { extname, join } from 'node:path'
import type { ImportedPreferences } from '#shared/channels/import.ts'
import { createLocalFileSystem, keepTurnShort } from '../files/index.ts'

const SETTINGS_FOLDER = '.obsidian'
const IMPORT_IMAGE_EXTENSIONS = ['.png', '.jpg', '.jpeg', '.gif', '.svg', '.webp', '.bmp']
const IMPORT_PDF_EXTENSIONS = ['.pdf']

const OBSIDIAN_HOTKEY_MAP: Record<string, string> = {
  'editor:toggle-bold': 'shortcuts.toggleBold',
  'editor:toggle-italics': 'shortcuts.toggleItalic',
  'editor:toggle-strikethrough': 'shortcuts.toggleStrikethrough',
  'app:go-back': 'shortcuts.goBack',
  'app:go-forward': 'shortcuts.goForward',
  'editor:open-search': 'shortcuts.search',
  'file-explorer:new-file': 'shortcuts.newNote',
  'app:toggle-left-sidebar': 'shortcuts.toggleSidebar',
  'daily-notes': 'shortcuts.dailyNote',
  'command-palette:open': 'shortcuts.commandPalette',
  'switcher:open': 'shortcuts.quickSwitcher',
}

export const isObsidianVault = (folder: string) => existsSync(join(folder, SETTINGS_FOLDER))
export const isImage = (path: string) => IMPORT_IMAGE_EXTENSIONS.includes(extname(path).toLowerCase())
export const isPdf = (path: string) => IMPORT_PDF_EXTENSIONS.includes(extname(path).toLowerCase())
export const isDrawing = (path: string) => /\.excalidraw(\.md)?$/i.test(path)
export const isNote = (path: string) => path.endsWith('.md') && !isDrawing(path)

function isReadableFile(entry: Dirent, path: string): boolean {
  if (!entry.isSymbolicLink()) return entry.isFile()
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** Returns all files below the folder, without hidden folders, which contain settings and deleted notes. */
export async function listFilesRecursive(folder: string, found: string[] = []): Promise<string[]> {
  await keepTurnShort()
  let entries: Dirent[]
  try {
    entries = readdirSync(folder, { withFileTypes: true })
  } catch {
    return found
  }
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) {
      if (!entry.name.startsWith('.')) await listFilesRecursive(path, found)
    } else if (isReadableFile(entry, path)) found.push(path)
  }
  return found
}

const files = createLocalFileSystem()

async function readSettings(folder: string, name: string): Promise<Record<string, unknown>> {
  return JSON.parse(await files.readFile(join(folder, SETTINGS_FOLDER, name)))
}

/** Reads the parts of the theme and the hotkeys that Yorv can use. Missing or damaged files are ignored. */
export async function readObsidianVaultSettings(folder: string): Promise<ImportedPreferences> {
  const preferences: ImportedPreferences = { theme: null, hotkeys: {} }
  try {
    preferences.theme = (await readSettings(folder, 'app.json')).theme === 'moonstone' ? 'light' : 'dark'
  } catch {
    // In most vaults no theme was ever chosen.
  }
  try {
    for (const [command, bindings] of Object.entries(await readSettings(folder, 'hotkeys.json'))) {
      const setting = Object.hasOwn(OBSIDIAN_HOTKEY_MAP, command) && OBSIDIAN_HOTKEY_MAP[command]
      const [first] = setting ? (bindings as { modifiers: string[]; key: string }[]) : []
      if (!setting || !first) continue
      const modifiers = first.modifiers.map((name) => name.toLowerCase())
      preferences.hotkeys[setting] = [...modifiers, first.key.toLowerCase()].join('+')
    }
  } catch {
    // The hotkeys that were read before the error are valid.
  }
  return preferences
}
