import { setTimeout as delay } from 'node:timers/promises'
import { unlessTaken } from '#shared/paths/index.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { failureText, LeftOpen, naming, ProtectionFailure } from './failure.ts'
import { decodeLockFile } from './format.ts'
import { BETWEEN_ATTEMPTS_MS, COPY_ATTEMPTS, isLaterLines, keepsChanging, startsWith } from './later-lines.ts'
import { findFreeProtectedPath, isFolder, plaintextPathFor } from './locate.ts'
import type { ChangingFiles, PathMove, ProtectionFiles } from './types.ts'

export async function readDecrypted(files: ProtectionFiles, key: Uint8Array, lockPath: string): Promise<Uint8Array> {
  return syncCrypto.openEnvelope(key, decodeLockFile(await files.readFileBytes(lockPath)).body)
}

/**
 * Writes the text to its path. What another program has added there since the note was sealed stays behind the text; any
 * other file keeps the path, and the text gets a free one. An interrupted removal may have written the text already, and
 * two would be one too many.
 */
async function writeDecrypted(
  files: ChangingFiles,
  lockPath: string,
  key: Uint8Array,
  path: string,
): Promise<{ to: string; text: Uint8Array }> {
  const { header, body } = decodeLockFile(await files.readFileBytes(lockPath))
  const text = syncCrypto.openEnvelope(key, body)
  const isTaken = await files.exists(path)
  if (isTaken && !(await isFolder(files, path))) {
    const { changeToken } = await files.stat(path)
    const open = await files.readFileBytes(path)
    if (startsWith(open, text)) return { to: path, text }
    if (isLaterLines(path, text, open)) {
      const isAdded = header.added === changeToken && startsWith(text.subarray(-open.length), open)
      await files.writeInFront(path, text, isAdded ? open.length : 0)
      return { to: path, text }
    }
  }
  const free = isTaken ? await findFreeProtectedPath(files, path) : path
  // Another program may take the name meanwhile, perhaps with later lines of this note.
  const to = await unlessTaken(free, files.writeFileBytesNoReplace(free, text))
  return to ? { to, text } : writeDecrypted(files, lockPath, key, path)
}

/** An unlocked note may be saved meanwhile: then it is decrypted again. If this fails, the note is as locked as before. */
export const decryptBeside = (
  files: ChangingFiles,
  lockPath: string,
  key: Uint8Array,
  path = plaintextPathFor(lockPath),
): Promise<PathMove> =>
  naming(path, async () => {
    let { changeToken } = await files.stat(lockPath)
    let { to, text } = await writeDecrypted(files, lockPath, key, path)
    const move = { from: lockPath, to }
    try {
      for (let attempt = 0; attempt < COPY_ATTEMPTS; attempt++) {
        if (await files.deleteOriginal(move, changeToken, key)) return move
        if (attempt > 0) await delay(BETWEEN_ATTEMPTS_MS)
        changeToken = (await files.stat(lockPath)).changeToken
        const saved = await readDecrypted(files, key, lockPath)
        const isAsWritten = startsWith(await files.readFileBytes(to), text)
        await files.writeInFront(to, saved, isAsWritten ? text.length : 0)
        text = saved
      }
      throw new ProtectionFailure(keepsChanging(path))
    } catch (error) {
      await removeWritten(files, move, text).catch(() => {
        throw new LeftOpen(failureText(path, error), { cause: error })
      })
      throw error
    }
  })

/** Lines that others have added to it are nowhere else. */
async function removeWritten(files: ChangingFiles, { from, to }: PathMove, text: Uint8Array): Promise<void> {
  if (!(await files.exists(from))) return
  if (Buffer.from(await files.readFileBytes(to)).equals(text)) await files.deleteFile(to)
}
