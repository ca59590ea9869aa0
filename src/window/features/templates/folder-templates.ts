import { openEditorRegistry } from '#core/note-files/index.ts'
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

/**
 * Renders the template again when a new note gets its name, which the text may contain. Does nothing if the text has
 * changed since.
 */
function followFirstName(notePath: string, text: string, render: (path: string) => Promise<string>): void {
  async function follow(renamed: string) {
    const named = await render(renamed)
    await notesController.rewrite(renamed, (written) => (written === text ? named : null))
  }
  const stop = openEditorRegistry.register({
    path: () => null,
    lock() {},
    flush: async () => {},
    rename(oldPath, newPath) {
      if (oldPath !== notePath) return
      stop()
      follow(newPath).catch((error) => console.error('[folderTemplates] a note keeps its first title:', error))
    },
  })
}

/** Writes the template of its folder into a new note, unless the user has begun to write there. */
export async function fillFromFolderTemplate(newNote: string): Promise<void> {
  const { vaultPath } = appStore.getState()
  if (vaultPath === null) return
  try {
    const template = findFolderTemplate(vaultPath, newNote)
    if (template === null) return
    const stored = await readTemplateFile(vaultPath, template)
    if (stored === null) throw new Error(`"${template}" could not be read`)
    const rawContent = new StoredText(stored).text
    const render = async (notePath: string, isRepeated = false) => {
      const rendered = await renderTemplateForNote({
        isRepeated,
        rawContent,
        notePath,
        title: linkName(pathBaseName(notePath)),
        vaultPath,
      })
      if (rendered.error) throw new Error(rendered.error)
      return rendered
    }
    const { text, sideEffects } = await render(newNote)
    let isFilled = false
    await notesController.rewrite(newNote, (written) => {
      isFilled = written === ''
      return isFilled ? text : null
    })
    if (!isFilled) return
    // Scripts run once: they may have asked the user something.
    if (sideEffects) await applyTemplateChanges(newNote, sideEffects)
    else followFirstName(newNote, text, async (path) => (await render(path, true)).text)
  } catch (error) {
    console.error('[folderTemplates] a new note stays empty:', error)
    uiController.showToast(`The folder's template was not used: ${errorText(error)}`, 'error')
  }
}
