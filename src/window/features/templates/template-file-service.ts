import { getRuntime } from '#core/context/index.ts'
import { createNoteFile } from '#core/note-files/new-files.ts'
import { nameCollator, type VaultFile } from '#core/note-files/file-index.ts'
import { noteRecords } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, vaultTree } from '#core/workspace/index.ts'
import { readableError } from '#shared/files/index.ts'
import { StoredText } from '#shared/notes/index.ts'
import { HIDDEN_NAME, isNameTaken, pathBaseName } from '#shared/paths/index.ts'
import { safeFileName } from '#shared/paths/safe-file-name.ts'
import type { IpcResult } from '#shared/result.ts'
import { BUILTIN_NOTE_TEMPLATES } from './builtin-templates.ts'

export interface NoteTemplate {
  /** The file's name without its suffix. */
  name: string
  path: string
  /** The heading in the first line, if there is one. */
  description: string
  /** The text, with "\n" as line ends. */
  content: string
}

const SUFFIX = /\.(?:md|markdown)$/
const LONGEST_DESCRIPTION = 100

/** The main process lets nothing be written outside the vault. */
function templatesFolder(): string {
  const folder = settingsStore.getState().getSetting('files.templatesFolder')
  return [appStore.getState().vaultPath, ...folder.split('/').filter(Boolean)].join('/')
}

const templateFiles = (): VaultFile[] =>
  (vaultTree.getState().index?.childrenOf(templatesFolder()) ?? []).filter(
    ({ name, isDirectory }) => !isDirectory && SUFFIX.test(name),
  )

async function readTemplate({ name, path }: VaultFile): Promise<NoteTemplate> {
  const content = new StoredText(await getRuntime().adapters.fs.readFile(path)).text
  const [, heading = ''] = /^#+[^\S\n]*(.*)/.exec(content) ?? []
  return { name: name.replace(SUFFIX, ''), path, description: heading.slice(0, LONGEST_DESCRIPTION), content }
}

function fileNameFor(name: string): string {
  const safe = safeFileName(name) || 'Untitled'
  if (safe.startsWith('.')) throw new Error(HIDDEN_NAME)
  return `${safe}.md`
}

const refuseTakenName = (fileName: string) => {
  throw new Error(`A template named "${fileName.replace(SUFFIX, '')}" already exists`)
}

/** False when there is such a file already, which stays as it is. */
async function createTemplate(path: string, content: string): Promise<boolean> {
  const isNew = await createNoteFile(getRuntime().adapters.fs, path, content)
  if (isNew) notesController.mergeNotes([noteRecords.fromPath(path)])
  return isNew
}

async function createTemplatesFolder(): Promise<string> {
  const { fs } = getRuntime().adapters
  const folder = templatesFolder()
  if (!(await fs.exists(folder))) await fs.mkdir(folder)
  return folder
}

async function changeTemplate({ path, content }: NoteTemplate, fileName: string, newContent: string): Promise<string> {
  const { fs } = getRuntime().adapters
  const newPath = path.slice(0, -pathBaseName(path).length) + fileName
  const isRenamed = newPath !== path
  // Checked before anything is written.
  if (isRenamed && (await isNameTaken(fs, newPath, path))) refuseTakenName(fileName)
  await notesController.rewrite(path, (text) => {
    if (text !== content && text !== newContent) throw new Error('The template has been changed elsewhere meanwhile')
    return newContent
  })
  if (!isRenamed) return path
  const { success, error } = await notesController.rename(path, fileName)
  if (!success) throw new Error(error)
  return newPath
}

async function attempt<Data extends object>(task: string, work: () => Promise<Data>): Promise<IpcResult<Data>> {
  try {
    return { success: true, ...(await work()) }
  } catch (error) {
    console.error(`[TemplateFileService] failed to ${task}:`, error)
    return { success: false, error: readableError(error) } as IpcResult<Data>
  }
}

/** The notes of the templates folder. */
export const TemplateFileService = {
  /** Changes whenever a template comes, goes or gets another name. */
  listing: (): string =>
    templateFiles()
      .map(({ path }) => path)
      .join('\n'),

  list: () =>
    attempt('list templates', async () => ({ templates: await Promise.all(templateFiles().map(readTemplate)) })),

  /** Writes the built-in templates, except where the user has one of that name. */
  initialize: () =>
    attempt('initialize templates', async () => {
      const folder = await createTemplatesFolder()
      let created = 0
      for (const { name, content } of BUILTIN_NOTE_TEMPLATES)
        if (await createTemplate(`${folder}/${name}.md`, content)) created++
      return { created }
    }),

  /** Without `edited` it is a new one, which never takes the place of another. */
  save: (name: string, content: string, edited?: NoteTemplate) =>
    attempt('save template', async () => {
      const fileName = fileNameFor(name)
      if (edited) return { path: await changeTemplate(edited, fileName, content) }
      const path = `${await createTemplatesFolder()}/${fileName}`
      if (!(await createTemplate(path, content))) refuseTakenName(fileName)
      return { path }
    }),

  destroy: (path: string) =>
    attempt('delete template', async () => {
      if (!(await getRuntime().adapters.fs.exists(path))) throw new Error('Template file not found')
      if (!(await notesController.delete(path, { closeTabs: true }))) throw new Error('Failed to delete template')
      return {}
    }),

  /** Returns the paths of all folders in the vault. */
  listFolders(): string[] {
    const { index } = vaultTree.getState()
    return (index?.folderPaths() ?? []).map((path) => path.slice(index!.root.length + 1)).sort(nameCollator().compare)
  },
}
