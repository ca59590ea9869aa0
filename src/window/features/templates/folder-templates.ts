import { openEditorRegistry } from '#core/note-files/index.ts'
import { fileAt, keepAfterMoves, type KnownFile } from '#core/note-files/known-files.ts'
import { linkName } from '#core/note-files/note-names.ts'
import { notesController } from '#core/notes/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { applyTemplateChanges, renderTemplateForNote } from '#editor/templates/index.ts'
import { StoredText } from '#shared/notes/index.ts'
import { forwardSlashPath, isAtOrBelow, pathBaseName, pathDirName, withoutClosingSlashes } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { readTemplateFile } from './startup-templates.ts'

interface FolderTemplate {
  /** The folder's path in the vault. An empty text or "." means the whole vault. */
  folder: string
  template: string
}

const isFolderTemplate = (entry: unknown): entry is FolderTemplate => {
  const { folder, template } = Object(entry) as Partial<FolderTemplate>
  return typeof folder === 'string' && typeof template === 'string'
}

function parseFolderTemplates(setting: string): FolderTemplate[] {
  let entries: unknown
  try {
    entries = JSON.parse(setting)
  } catch {
    entries = null
  }
  if (!Array.isArray(entries) || !entries.every(isFolderTemplate))
    throw new Error('Settings > Files > Folder Templates is no list of folders and templates')
  return entries
}

/** Returns the template of the innermost folder that contains the note. */
function findFolderTemplate(vaultPath: string, notePath: string): string | null {
  const found = parseFolderTemplates(settingsStore.getState().getSetting('files.folderTemplates'))
    .map(({ folder, template }) => {
      const inside = withoutClosingSlashes(forwardSlashPath(folder)).replace(/^\.?\/|^\.$/, '')
      return { folder: inside ? `${vaultPath}/${inside}` : vaultPath, template }
    })
    .filter(({ folder }) => isAtOrBelow(pathDirName(notePath), folder))
    .sort((one, other) => other.folder.length - one.folder.length)
  return found[0]?.template ?? null
}

/** Stands for the note's name in the template's text. */
const NAME = '\uE0F0'

const nameOf = (path: string) => linkName(pathBaseName(path))

/** Writes the template above what the user has typed meanwhile. Returns the path that the note had. */
async function writeAbove(note: KnownFile, textFor: (path: string) => string): Promise<string> {
  const { path } = note
  const add = (written: string) => {
    const text = textFor(path)
    return text + (written && !text.endsWith('\n') ? '\n' : '') + written
  }
  try {
    await notesController.rewrite(path, add)
    return path
  } catch (error) {
    // The note may just be getting its name, and with it another path.
    await openEditorRegistry.run(
      async () => {},
      () => false,
    )
    if (note.path === path) throw error
    return writeAbove(note, textFor)
  }
}

/** Puts the first name into the template's text, unless the user has changed that. */
async function nameText(note: KnownFile, oldPath: string, textFor: (path: string) => string): Promise<void> {
  const text = textFor(oldPath)
  try {
    await notesController.rewrite(note.path, (written) =>
      written.startsWith(text) ? textFor(note.path) + written.slice(text.length) : null,
    )
  } catch (error) {
    console.error('[folderTemplates] a note keeps its first title:', error)
  }
}

async function fill(note: KnownFile, template: string, vaultPath: string): Promise<void> {
  const stored = await readTemplateFile(vaultPath, template)
  if (stored === null) throw new Error(`"${template}" could not be read`)
  const rawContent = new StoredText(stored).text
  const render = async (notePath: string, isRepeated = false) => {
    const title = nameOf(notePath)
    const rendered = await renderTemplateForNote({ isRepeated, rawContent, notePath, title, vaultPath })
    if (rendered.error) throw new Error(rendered.error)
    return rendered
  }
  const { text, sideEffects } = await render(note.path)
  if (sideEffects) {
    // Scripts run only once, since they may have asked the user something. So their text can't follow the name.
    await writeAbove(note, () => text)
    return void (await applyTemplateChanges(note.path, sideEffects))
  }
  const unnamed = await render(`${pathDirName(note.path)}/${NAME}.md`, true)
  const textFor = (path: string) => unnamed.text.replaceAll(NAME, () => nameOf(path))
  const path = await writeAbove(note, textFor)
  // The user may give the note its first name before the template is there.
  const follow = () => {
    if (note.path === path) return
    stop()
    void nameText(note, path, textFor)
  }
  const stop = keepAfterMoves(follow)
  follow()
}

/** Writes the template of its folder into a new note. */
export async function fillFromFolderTemplate(newNote: string): Promise<void> {
  const { vaultPath } = appStore.getState()
  if (vaultPath === null) return
  const note = fileAt(newNote)
  try {
    const template = findFolderTemplate(vaultPath, newNote)
    if (template !== null) await fill(note, template, vaultPath)
  } catch (error) {
    console.error('[folderTemplates] a new note stays empty:', error)
    uiController.showToast(`The folder's template was not used: ${errorText(error)}`, 'error')
  }
}
