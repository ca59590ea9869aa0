import { ChangeSet } from '@codemirror/state'
import { droppedFilePath, tellOfOpenFiles } from '#core/notes/index.ts'
import { imageServiceInstance } from '#core/platform/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { changeBetween } from '#shared/notes/index.ts'
import { errorText } from '#shared/result.ts'
import { attachmentsService } from '../embeds/resources/attachments-service.ts'
import { droppableFiles, droppedFileMarkdown } from './dropped-files.ts'
import type { MarkdownEditor } from './markdown-editor.ts'

/** In bytes. Browsers don't say where a pasted file is, so all of it has to go through the page. */
const LARGEST_WITHOUT_PATH = 200_000_000

/** The main process copies a file of the machine itself: a film would not fit through. */
async function saveFile(file: File, notePath: string) {
  const path = droppedFilePath(file)
  if (path) return findAppBridge()?.saveImageFile?.(path, notePath)
  return imageServiceInstance.save(new Uint8Array(await file.arrayBuffer()), file.name, notePath)
}

interface Addition {
  editor: MarkdownEditor
  /** That of the editor when the files came; it may show another note by now. */
  notePath: string
  files: readonly File[]
}

/** Adds one after the other. Answers what to tell the user of those that could not be added. */
async function addEach(files: readonly File[], add: (file: File) => Promise<string | undefined>): Promise<string[]> {
  const problems: string[] = []
  for (const file of files) {
    const isTooLarge = file.size > LARGEST_WITHOUT_PATH && !droppedFilePath(file)
    const problem = isTooLarge
      ? 'it is too large to be pasted, but you can drag it here'
      : await add(file).catch((error) => errorText(error) || 'unknown error')
    if (problem !== undefined) problems.push(`${file.name} could not be added: ${problem}`)
  }
  return problems
}

async function addToText({ editor, notePath, files }: Addition, at: number): Promise<string[]> {
  const { view, text: before } = editor
  let insert = ''
  const problems = await addEach(files, async (file) => {
    const saved = await saveFile(file, notePath)
    if (!saved?.success) return saved?.error ?? 'Image save unavailable'
    insert += droppedFileMarkdown(file, saved.relativePath)
  })
  if (!insert) return problems
  if (editor.path !== notePath) return [...problems, 'The files are in your vault, but you left the note too early']
  // The user may have typed before the place of the drop.
  const typed = ChangeSet.of(changeBetween(before, editor.text), before.length)
  const from = typed.mapPos(at, 1)
  const { main } = view.state.selection
  // Right before a picture the cursor would show its source.
  const selection = main.empty && main.head === from ? { anchor: from + insert.length } : undefined
  view.dispatch({ changes: { from, insert }, selection, userEvent: 'input.drop' })
  return problems
}

async function attach({ notePath, files }: Addition): Promise<string[]> {
  const added: string[] = []
  const problems = await addEach(files, async (file) => {
    const answer = await attachmentsService.addDroppedFile(notePath, file)
    if (!answer.success) return answer.error || 'Attachment failed'
    added.push(file.name)
  })
  if (!added.length) return problems
  const message = `Attached ${added.length === 1 ? added[0] : `${added.length} files`}`
  if (!attachmentsService.announce(notePath, message)) uiController.showToast(message, 'success')
  return problems
}

/** What a note can show goes into its text; all else is attached to it. */
export async function addFiles(editor: MarkdownEditor, files: readonly File[], at: number): Promise<void> {
  const { path: notePath } = editor
  if (!notePath) return
  const shown = droppableFiles(files)
  const others = files.filter((file) => !shown.includes(file))
  const problems = [
    ...(await addToText({ editor, notePath, files: shown }, at)),
    ...(await attach({ editor, notePath, files: others })),
  ]
  // What went wrong matters more.
  if (!problems.length) return tellOfOpenFiles(notePath)
  console.error('[EditorPane] Error adding files:', problems)
  uiController.showToast(problems.join('. '), 'error')
}
