import { isAtOrBelow } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { applyTemplateChanges, renderTemplateForNote } from '#editor/templates/index.ts'
import { forwardSlashPath, noteBaseName, pathDirName } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { readTemplateFile } from './startup-templates.ts'

interface FolderTemplate {
  /** By its path in the vault; empty or "." for the whole vault. */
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

/** That of the innermost folder around the note. */
function findFolderTemplate(vaultPath: string, notePath: string): string | null {
  const found = parseFolderTemplates(settingsStore.getState().getSetting('files.folderTemplates'))
    .map(({ folder, template }) => {
      const inside = forwardSlashPath(folder).replace(/^\.?\/|^\.$|\/+$/g, '')
      return { folder: inside ? `${vaultPath}/${inside}` : vaultPath, template }
    })
    .filter(({ folder }) => isAtOrBelow(pathDirName(notePath), folder))
    .sort((one, other) => other.folder.length - one.folder.length)
  return found[0]?.template ?? null
}

/** Writes the template of its folder into a new note, unless the user has begun to write there. */
export async function fillFromFolderTemplate(notePath: string): Promise<void> {
  const { vaultPath } = appStore.getState()
  if (vaultPath === null) return
  try {
    const template = findFolderTemplate(vaultPath, notePath)
    if (template === null) return
    const rawContent = await readTemplateFile(vaultPath, template)
    if (rawContent === null) throw new Error(`"${template}" could not be read`)
    const title = noteBaseName(notePath)
    const { text, sideEffects, error } = await renderTemplateForNote({ rawContent, notePath, title, vaultPath })
    if (error) throw new Error(error)
    let isFilled = false
    await notesController.rewrite(notePath, (written) => {
      isFilled = written === ''
      return isFilled ? text : null
    })
    if (isFilled && sideEffects) await applyTemplateChanges(notePath, sideEffects)
  } catch (error) {
    console.error('[folderTemplates] a new note stays empty:', error)
    uiController.showToast(`The folder's template was not used: ${errorText(error)}`, 'error')
  }
}
