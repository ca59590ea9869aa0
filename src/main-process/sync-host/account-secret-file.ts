import { randomUUID } from 'node:crypto'
import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  lstatSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
  type Stats,
} from 'node:fs'
import { join } from 'node:path'
import type { SystemKeystore } from '#desktop'
import { openPrivateFolder } from './journals/journal-store.ts'

const MOST_SEALED_BYTES = 65_536
const SECRET_VALUE_MAX_BYTES = 16_384

const byteLength = (text: string) => Buffer.byteLength(text, 'utf8')

function checkFile(status: Stats): void {
  const isOwn = status.isFile() && status.nlink === 1 && status.size <= MOST_SEALED_BYTES
  if (!isOwn) throw new Error('secret_file_invalid')
}

function flushFolder(folder: string): void {
  const descriptor = openSync(folder, 'r')
  try {
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

/** The window's account in one file, which only the user's keyring opens. */
export function createAccountSecretFile(folder: string, keystore: Pick<SystemKeystore, 'unlock' | 'seal' | 'unseal'>) {
  const file = join(folder, 'foundation-account.secret')

  /** Whether the file exists; throws if it isn't what this module has written. */
  function find(): boolean {
    openPrivateFolder(folder, 'secret_location_invalid')
    const status = lstatSync(file, { throwIfNoEntry: false })
    if (status) checkFile(status)
    return status !== undefined
  }

  async function requireKeystore(): Promise<void> {
    if (!(await keystore.unlock())) throw new Error('secure_storage_unavailable')
  }

  function readSealed(): Uint8Array {
    const descriptor = openSync(file, constants.O_RDONLY | constants.O_NOFOLLOW)
    try {
      const status = fstatSync(descriptor)
      checkFile(status)
      const sealed = new Uint8Array(status.size)
      if (readSync(descriptor, sealed) !== status.size) throw new Error('secret_read_incomplete')
      return sealed
    } finally {
      closeSync(descriptor)
    }
  }

  function replace(sealed: Uint8Array): void {
    const temporary = join(folder, `.account-${randomUUID()}.tmp`)
    try {
      const descriptor = openSync(temporary, 'wx', 0o600)
      try {
        writeFileSync(descriptor, sealed)
        fsyncSync(descriptor)
      } finally {
        closeSync(descriptor)
      }
      find()
      renameSync(temporary, file)
      flushFolder(folder)
    } finally {
      rmSync(temporary, { force: true })
    }
  }

  return {
    async read(): Promise<string | null> {
      if (!find()) return null
      await requireKeystore()
      const secret = keystore.unseal(readSealed())
      if (byteLength(secret) > SECRET_VALUE_MAX_BYTES) throw new Error('secret_value_invalid')
      return secret
    },

    async write(secret: string): Promise<void> {
      if (typeof secret !== 'string' || byteLength(secret) > SECRET_VALUE_MAX_BYTES) {
        throw new Error('secret_value_invalid')
      }
      await requireKeystore()
      find()
      const sealed = keystore.seal(secret)
      if (sealed.length === 0 || sealed.length > MOST_SEALED_BYTES) throw new Error('secret_value_invalid')
      replace(sealed)
    },

    async remove(): Promise<void> {
      if (!find()) return
      rmSync(file)
      flushFolder(folder)
    },
  }
}
