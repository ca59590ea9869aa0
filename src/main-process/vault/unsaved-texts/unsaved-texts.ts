import { isLockedFilePath } from '#shared/paths/index.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { createPathFiles } from '../files/index.ts'
import type { PathMove, ProtectionSessions } from '../protection/index.ts'

export type UnsavedTexts = ReturnType<typeof createUnsavedTexts>

/**
 * What was typed and no note holds yet, for the case that the page or the program ends without a word: a file for each
 * note, so that nothing is left of it once it is deleted. That of a protected note is sealed with the note's key.
 */
export function createUnsavedTexts(folder: string, protection: Pick<ProtectionSessions, 'protectionSessionFor'>) {
  const texts = createPathFiles(folder)

  /** A page sends its next text, or that it is saved, without waiting for an answer. */
  const inTurn = createSerialQueue()

  async function keyOf(path: string): Promise<Uint8Array> {
    const session = await protection.protectionSessionFor(path)
    if (!session) throw new Error('This note is locked')
    return session.dek
  }

  return {
    keep: (path: string, text: string): Promise<void> =>
      inTurn(async () => {
        const bytes = Buffer.from(text)
        const kept = isLockedFilePath(path) ? syncCrypto.sealEnvelope(await keyOf(path), bytes) : bytes
        await texts.write(path, kept)
      }),

    find: (path: string): Promise<string | null> =>
      inTurn(async () => {
        if (!texts.has(path)) return null
        const kept = await texts.read(path)
        const bytes = isLockedFilePath(path) ? syncCrypto.openEnvelope(await keyOf(path), kept) : kept
        return Buffer.from(bytes).toString()
      }),

    forget: (path: string): Promise<void> => inTurn(() => texts.remove(path)),

    /** The note was sealed or opened with this key, and so is what it lacks. */
    follow: ({ from, to }: PathMove, key: Uint8Array): Promise<void> =>
      inTurn(async () => {
        if (!texts.has(from)) return
        const kept = await texts.read(from)
        const change = isLockedFilePath(to) ? syncCrypto.sealEnvelope : syncCrypto.openEnvelope
        await texts.write(to, change(key, kept))
        await texts.remove(from)
      }),
  }
}
