import { getRuntime } from '#core/context/index.ts'
import { stripKnownNoteSuffix } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, findNote, uiController } from '#core/workspace/index.ts'
import { isFrontMatterKey, mergeFrontMatter, type FrontMatterValue } from '#shared/markdown/index.ts'
import {
  forwardSlashPath,
  HIDDEN_NAME,
  isAtOrBelow,
  pathBaseName,
  pathDirName,
  toAbsoluteVaultPath,
} from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import type {
  TemplateChanges,
  TemplateFileOperation,
  TemplateFrontMatterChange,
  TemplateNewNote,
} from '#workers/templates/messages.ts'
import { templatePaths } from './host-requests.ts'
import { renderTemplateForNote } from './render-template.ts'

/** Templates may make notes of templates, but not for ever. */
const MOST_GENERATIONS = 5

const vaultPath = () => {
  const vault = appStore.getState().vaultPath
  if (vault === null) throw new Error('No vault is open')
  return vault
}

/** The full path of what a script calls a place in the vault. */
function placeInVault(target: string): string {
  const vault = vaultPath()
  const path = forwardSlashPath(target.trim())
  const inside = (isAtOrBelow(path, vault) ? path.slice(vault.length) : path).replace(/^\.?\/|\/$/g, '')
  if (inside.split('/').some((name) => /^\.[^.]/.test(name))) throw new Error(HIDDEN_NAME)
  try {
    return toAbsoluteVaultPath(vault, inside)
  } catch {
    throw new Error(`"${target}" is no place in the vault`)
  }
}

const isFolder = (path: string) =>
  path === vaultPath() || findNote(appStore.getState().notes, path)?.isDirectory === true

async function folderInVault(target: string): Promise<string> {
  const folder = placeInVault(target)
  if (!isFolder(folder)) await getRuntime().adapters.fs.mkdir(folder)
  return folder
}

function toFrontMatterValue(value: unknown): FrontMatterValue {
  const scalar = (item: unknown) =>
    typeof item === 'string' || typeof item === 'number' || typeof item === 'boolean'
      ? item
      : JSON.stringify(item ?? '')
  return Array.isArray(value) ? value.map(scalar) : scalar(value ?? '')
}

async function changeFrontMatter(path: string, changes: readonly TemplateFrontMatterChange[]): Promise<void> {
  const wrong = changes.find(({ key }) => !isFrontMatterKey(key))
  if (wrong) throw new Error(`"${wrong.key}" is no name for front matter`)
  const fields = changes.map((change) => [
    change.key,
    change.op === 'set' ? toFrontMatterValue(change.value) : undefined,
  ])
  await notesController.rewrite(path, (text) => mergeFrontMatter(text, Object.fromEntries(fields)), {
    isUndoable: true,
  })
}

type Result = Awaited<ReturnType<typeof notesController.move>>
const newPath = ({ success, newPath: path, error }: Result): string => {
  if (!success || !path) throw new Error(error ?? 'The file could not be changed')
  return path
}

const noteName = (path: string) => stripKnownNoteSuffix(pathBaseName(path))

/** Returns where the note is then. */
async function moveNote(path: string, { op, target }: TemplateFileOperation): Promise<string> {
  const place = placeInVault(target)
  if (op === 'rename') return newPath(await notesController.rename(path, target))
  // Scripts name either a folder, "Archive", or a folder with the new name, "Archive/Plan".
  const [folder, name] = isFolder(place) ? [place, noteName(path)] : [pathDirName(place), noteName(place)]
  const moved =
    folder === pathDirName(path) ? path : newPath(await notesController.move(path, await folderInVault(folder)))
  return name === noteName(moved) ? moved : newPath(await notesController.rename(moved, name))
}

/** The note that a script names as template; null when it gave the text itself. */
function findTemplate(template: TemplateNewNote['template']): string | null {
  if (typeof template === 'object') return placeInVault(template.path)
  if (!template.trim() || template.length > 200 || template.includes('\n')) return null
  const { notes } = appStore.getState()
  const folder = settingsStore.getState().getSetting('files.templatesFolder')
  const names = templatePaths(template, null)
  const paths = [
    ...names.map((name) => `${vaultPath()}/${folder}/${name}`),
    ...names.map((name) => `${vaultPath()}/${name}`),
  ]
  return paths.find((path) => findNote(notes, path)?.isDirectory === false) ?? null
}

async function createNote(request: TemplateNewNote, generation: number): Promise<void> {
  if (generation > MOST_GENERATIONS) throw new Error('Templates make notes of each other without end')
  const title = request.filename || 'Untitled'
  const targetDirectory = request.folder ? await folderInVault(request.folder) : null
  const templatePath = findTemplate(request.template)
  let content = templatePath ? await notesController.read(templatePath) : (request.template as string)
  if (content === null) throw new Error(`The template ${templatePath} could not be read`)
  let changes: TemplateChanges | null = null
  if (templatePath) {
    const notePath = `${targetDirectory ?? vaultPath()}/${title}.md`
    const rendered = await renderTemplateForNote({ rawContent: content, notePath, title, vaultPath: vaultPath() })
    if (rendered.error) throw new Error(rendered.error)
    content = rendered.text
    changes = rendered.sideEffects
  }
  const made = await notesController.create({
    title,
    content,
    targetDirectory,
    isQuickCapture: !targetDirectory,
    open: request.openNew,
    source: 'template',
  })
  if (!made.success || !made.path) throw new Error(made.error ?? 'The note could not be created')
  if (changes) await applyTemplateChanges(made.path, changes, generation)
}

/**
 * Makes the changes that a template's scripts requested, once its text is in the note: first the front matter and new
 * notes, then the note's name and folder. A message tells the user what failed. Returns the note's new path.
 */
export async function applyTemplateChanges(
  notePath: string,
  { frontmatter, newNotes, fileOps }: TemplateChanges,
  generation = 0,
): Promise<string> {
  let path = notePath
  const steps = [
    ...(frontmatter.length ? [() => changeFrontMatter(path, frontmatter)] : []),
    ...newNotes.map((request) => () => createNote(request, generation + 1)),
    ...fileOps.map((operation) => async () => void (path = await moveNote(path, operation))),
  ]
  for (const step of steps) {
    try {
      await step()
    } catch (error) {
      console.error('[templates] a change failed:', error)
      uiController.showToast(`The template could not finish: ${errorText(error)}`, 'error')
    }
  }
  return path
}
