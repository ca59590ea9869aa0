import { NOT_UTF8, NOTE_LOCKED } from '#shared/notes/index.ts'
import { forwardSlashPath, isBelow, isMarkdownNotePath, stripLockedSuffix } from '#shared/paths/index.ts'
import { errorCode } from '#shared/result.ts'
import type { TaskMutation, TaskMutationAnswer } from '#shared/tasks/index.ts'
import { getTransactionScope } from '../database/index.ts'
import { readNoteText, writeNoteText } from '../vault/note-texts/index.ts'
import type { Context } from './context.ts'

const LONGEST_PATH = 4096
const LARGEST_NOTE = 10 * 1024 * 1024

/** Changes the tasks of notes for the windows. */
export function registerTaskMutationHandler({
  channels,
  getVaultPath,
  index,
}: Pick<Context, 'channels' | 'getVaultPath' | 'index'>) {
  channels.handle('runtime:tasks:reconcile', (_page, notePath, tasks) =>
    getTransactionScope(index.getDb()).step(() => index.ingestTaskLinesForNote(notePath, tasks)),
  )
  channels.handle('runtime:tasks:mutate', (page, mutation) => {
    const vault = getVaultPath()
    return applyTaskMutation(vault, mutation, () => {
      if (!page.alive || getVaultPath() !== vault) throw new Error('Task edit was interrupted. Please retry.')
    })
  })
}

function resolveTaskNotePath(given: string, vaultPath: string | null): string {
  if (!vaultPath) throw new Error('Open this task’s vault before changing it.')
  if (typeof given !== 'string' || !given || given.length > LONGEST_PATH || /[\0\r\n]/.test(given)) {
    throw new Error('Invalid task note path.')
  }
  const vault = forwardSlashPath(vaultPath).replace(/\/$/, '')
  const asked = forwardSlashPath(given)
  const path = /^(?:[A-Za-z]:)?\//.test(asked) ? asked : `${vault}/${asked}`
  if (!isBelow(path, vault) || path.split('/').some((name) => name === '.' || name === '..')) {
    throw new Error('This task belongs to a different vault.')
  }
  return path
}

const isText = (value: unknown) => typeof value === 'string'

async function applyTaskMutation(
  vault: string | null,
  mutation: TaskMutation,
  check: () => void,
): Promise<TaskMutationAnswer> {
  const { kind, path: given, content, expected } = mutation ?? {}
  if (kind !== 'replace' || !isText(content) || !(expected === null || isText(expected))) {
    throw new Error('Invalid task mutation.')
  }
  const path = resolveTaskNotePath(given, vault)
  if (!isMarkdownNotePath(stripLockedSuffix(path))) throw new Error('Tasks live only in Markdown notes.')
  if (Buffer.byteLength(content) > LARGEST_NOTE) throw new Error('This task edit exceeds the supported note size.')

  check()
  const note = await readNoteText(path).catch((error: unknown) => {
    if (errorCode(error) !== NOTE_LOCKED) throw error
    throw new Error('This file is locked. Unlock it to change its tasks.')
  })
  const current = note && note.text
  if (current !== expected) return { written: false, current }
  if (note && !note.isUtf8) throw new Error(NOT_UTF8)
  const answer = await writeNoteText(path, content, { expected: note && note.version, check })
  if ('version' in answer) return { written: true, version: answer.version }
  return { written: false, current: answer.current && answer.current.text }
}
