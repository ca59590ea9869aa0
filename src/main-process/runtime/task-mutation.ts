import { forwardSlashPath, stripLockedSuffix } from '#shared/paths/index.ts'
import type { Page } from '../channels/index.ts'
import type { Context } from '../start/context.ts'
import { createLockedFileApi, type FileApi, runOwnedFileWork } from '../vault/files/index.ts'
import type { VaultServices } from '../vault/index.ts'
import { withProtectedFileHooks } from '../vault/protection/index.ts'

const LARGEST_NOTE = 10 * 1024 * 1024
const LONGEST_PATH = 4096

export interface TaskMutation {
  kind: 'replace'
  path: string
  content: string
  /** The text the note must hold now; null when it must not exist. */
  expected: string | null
}

export type TaskMutationAnswer = { written: true } | { written: false; current: string | null }

function resolveTaskNotePath(path: unknown, vault: string | null): string {
  if (!vault) throw new Error('Open this task’s vault before changing it.')
  if (typeof path !== 'string' || !path || path.length > LONGEST_PATH || /[\0\r\n]/.test(path)) {
    throw new Error('Invalid task note path.')
  }
  const root = forwardSlashPath(vault).replace(/\/$/, '')
  const given = forwardSlashPath(path)
  const absolute = given.startsWith('/') || /^[a-z]:\//i.test(given) ? given : `${root}/${given}`
  if (!absolute.startsWith(`${root}/`) || absolute.split('/').some((segment) => segment === '.' || segment === '..')) {
    throw new Error('This task belongs to a different vault.')
  }
  return absolute
}

/** Replaces a note's text only while it still is what the caller has seen. */
export async function applyTaskMutation(
  files: FileApi,
  vault: string | null,
  request: TaskMutation,
): Promise<TaskMutationAnswer> {
  const { kind, path, content, expected } = request ?? {}
  if (kind !== 'replace' || typeof content !== 'string' || (expected !== null && typeof expected !== 'string')) {
    throw new Error('Invalid task mutation.')
  }
  const note = resolveTaskNotePath(path, vault)
  if (!stripLockedSuffix(note).toLowerCase().endsWith('.md')) throw new Error('Tasks live only in Markdown notes.')
  if (Buffer.byteLength(content) > LARGEST_NOTE) throw new Error('This task edit exceeds the supported note size.')
  const current = (await files.exists(note)) ? await files.readFile(note) : null
  if (current !== expected) return { written: false, current }
  await files.writeFile(note, content)
  return { written: true }
}

export function registerTaskMutationHandler({
  channels,
  getVaultPath,
  protection,
}: Pick<Context, 'channels' | 'getVaultPath'> & Pick<VaultServices, 'protection'>) {
  channels.handle('runtime:tasks:mutate', async (page: Page, given) => {
    const request = structuredClone(given)
    const vault = getVaultPath()
    const interrupted = new AbortController()
    const forget = page.onGone(() => interrupted.abort())
    const check = () => {
      if (interrupted.signal.aborted || !page.alive || getVaultPath() !== vault) {
        throw new Error('Task edit was interrupted. Please retry.')
      }
    }
    try {
      check()
      if (!vault) return await applyTaskMutation(createLockedFileApi(), null, request)
      const work = (files: FileApi) => {
        const open = withProtectedFileHooks(files, protection.hooksOver(files))
        return applyTaskMutation(open, vault, request)
      }
      return await runOwnedFileWork(vault, work, check, interrupted.signal)
    } finally {
      forget()
    }
  })
}
