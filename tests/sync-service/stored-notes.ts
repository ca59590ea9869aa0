import { createDecipheriv, hkdfSync } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { argon2id } from 'hash-wasm'

const fromBase64 = (text: string) => Buffer.from(text, 'base64')

function open(key: Uint8Array, envelope: Buffer): Buffer {
  const cipher = createDecipheriv('aes-256-gcm', key, envelope.subarray(0, 12))
  cipher.setAuthTag(envelope.subarray(-16))
  return Buffer.concat([cipher.update(envelope.subarray(12, -16)), cipher.final()])
}

/**
 * Decrypts all versions of all files that a service has stored, with nothing but the vault password. It uses none of
 * the program's code, which proves that users can always read their notes with the password and the description of the
 * format.
 */
export async function openStoredFiles(folder: string, password: string): Promise<{ path: string; text: string }[]> {
  const database = new Database(join(folder, 'service.db'), { readonly: true })
  const account = database.prepare('SELECT encryptionSalt, wrappedVaultKey FROM accounts').get() as {
    encryptionSalt: string
    wrappedVaultKey: string
  }
  const versions = database
    .prepare("SELECT vault, object, metadata FROM revisions WHERE itemType='file' AND kind='put' ORDER BY revision")
    .all() as { vault: string; object: string; metadata: string }[]
  database.close()

  const derived = await argon2id({
    password,
    salt: fromBase64(account.encryptionSalt),
    iterations: 3,
    memorySize: 65536,
    parallelism: 1,
    hashLength: 64,
    outputType: 'binary',
  })
  const vaultKey = open(derived.subarray(0, 32), fromBase64(account.wrappedVaultKey))
  const metadataKey = new Uint8Array(hkdfSync('sha256', vaultKey, 'yorv-sync-metadata-key-v1', 'metadata', 32))
  return versions.map(({ vault, object, metadata }) => {
    const header = JSON.parse(open(metadataKey, fromBase64(metadata)).toString()) as {
      path: string
      wrappedDek: string
    }
    const dataKey = open(vaultKey, fromBase64(header.wrappedDek))
    return { path: header.path, text: open(dataKey, readFileSync(join(folder, 'objects', vault, object))).toString() }
  })
}

/** Returns the word as text, in hex, and in Base64 for each position at which it can begin. */
function writings(word: string): string[] {
  const bytes = Buffer.from(word)
  const shifted = [0, 1, 2].map((skipped) => {
    const text = Buffer.concat([Buffer.alloc(skipped), bytes])
      .toString('base64')
      .replace(/=+$/, '')
    // The characters at both ends also depend on what stands beside the word.
    return text.slice(skipped && skipped + 1, (skipped + bytes.length) % 3 ? -1 : undefined)
  })
  return [word, bytes.toString('hex'), ...shifted]
}

/** The texts of all files of a folder. Programs may be changing it, so some may be gone when their turn comes. */
const textsBelow = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name)
    try {
      if (entry.isDirectory()) return textsBelow(path)
      return entry.isFile() ? readFileSync(path, 'latin1') : []
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      return []
    }
  })

/** Returns those of the words that occur in the files of a folder. */
export function readableWords(folder: string, words: string[]): string[] {
  const contents = textsBelow(folder).map((text) => text.toLowerCase())
  return words.filter((word) =>
    [word, word.toLowerCase()]
      .flatMap(writings)
      .some((writing) => contents.some((content) => content.includes(writing.toLowerCase()))),
  )
}
