import { isLockedFilePath, otherFormPath } from '#shared/paths/index.ts'
import type { NoteTransition } from '#shared/sync/projections.ts'
import type { NotePort } from '../platform/index.ts'
import { isKeptCopy } from './kept-copy-path.ts'
import type { VaultFiles } from './vault-files.ts'

/**
 * Tells the index of a note that was moved. If the note was protected, only its new words have moved: all else that the
 * index knows of it goes to the locked file, and its older words go.
 */
export async function commitMove(
  notes: NotePort,
  files: VaultFiles,
  { id, source, target }: NoteTransition,
): Promise<void> {
  const mayBeProtected = target !== null && isKeptCopy(target) && !isLockedFilePath(source)
  const locked = otherFormPath(source)
  if (mayBeProtected && (await files.exists(locked))) await notes.protected(source, locked)
  await notes.commit(id)
}
