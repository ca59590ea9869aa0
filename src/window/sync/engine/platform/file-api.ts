import type { FileInfo } from '#shared/channels/index.ts'
import type { FileApi } from '#shared/files/index.ts'
import {
  FOUNDATION_FILE_LIMITS,
  RECOVERY_FOLDER_PATTERN,
  type FileCommand,
  type WireFileInfo,
} from '#shared/sync/binding/index.ts'
import { isIntegerIn, isSha256Hex } from '../protocol/index.ts'

const { maxReadBytes, maxDirectoryEntries } = FOUNDATION_FILE_LIMITS
/** The files that a recovery folder can hold. */
const MOST_REMOVED = 16

const isBytes = (value: unknown): value is Uint8Array => value instanceof Uint8Array && value.length <= maxReadBytes

function require<Value>(isValid: boolean, value: Value): Value {
  if (!isValid) throw new Error('file_invalid_response')
  return value
}

function readInfo(value: unknown): FileInfo {
  const info = (value ?? {}) as WireFileInfo
  const isValid =
    typeof info.name === 'string' &&
    typeof info.path === 'string' &&
    typeof info.isDirectory === 'boolean' &&
    typeof info.isSymbolicLink === 'boolean' &&
    Number.isFinite(info.modified) &&
    Number.isFinite(info.created) &&
    isIntegerIn(info.size, 0)
  require(isValid, info)
  return { ...info, modified: new Date(info.modified), created: new Date(info.created) }
}

const notSupported = () => Promise.reject(new Error('file_operation_not_supported'))

/** The files of a lease, as far as the engine may use them. */
export function foundationFileApi(send: (command: FileCommand) => Promise<unknown>): FileApi {
  const readBytes = async (kind: 'read' | 'readStable', path: string) => {
    const bytes = await send({ kind, path })
    return require(isBytes(bytes), bytes as Uint8Array)
  }
  const ask = async (kind: 'exists' | 'needsFolderKeys' | 'isBeingChanged', path: string) => {
    const answer = await send({ kind, path })
    return require(typeof answer === 'boolean', answer as boolean)
  }
  return {
    readFileBytes: (path) => readBytes('read', path),
    readFile: async (path) => new TextDecoder('utf-8', { ignoreBOM: true }).decode(await readBytes('read', path)),
    readStableFileBytes: (path) => readBytes('readStable', path),
    async hashStableFile(path) {
      const { byteLength, sha256 } = ((await send({ kind: 'hashStable', path })) ?? {}) as Record<string, unknown>
      const isValid = isIntegerIn(byteLength, 0, maxReadBytes) && isSha256Hex(sha256)
      return require(isValid, { byteLength, sha256 } as { byteLength: number; sha256: string })
    },
    async writeFileBytesNoReplace(path, bytes) {
      if (!isBytes(bytes)) throw new Error('file_write_limit')
      await send({ kind: 'create', path, bytes: bytes.slice() })
    },
    renameNoReplace: async (from, to) => void (await send({ kind: 'move', from, to })),
    mkdir: async (path) => void (await send({ kind: 'mkdir', path })),
    removeEmptyDirectory: async (path) => void (await send({ kind: 'removeEmpty', path })),
    async removeRecoveryFolder(path) {
      if (!RECOVERY_FOLDER_PATTERN.test(path)) return notSupported()
      const { removed, folderRemoved } = ((await send({ kind: 'removeRecovery', path })) ?? {}) as Record<
        string,
        unknown
      >
      const isValid = isIntegerIn(removed, 0, MOST_REMOVED) && typeof folderRemoved === 'boolean'
      return require(isValid, { removed, folderRemoved } as { removed: number; folderRemoved: boolean })
    },
    needsFolderKeys: (path) => ask('needsFolderKeys', path),
    isBeingChanged: (path) => ask('isBeingChanged', path),
    async findAwayDisks(path) {
      const folders = await send({ kind: 'awayDisks', path })
      const isValid = Array.isArray(folders) && folders.every((folder) => typeof folder === 'string')
      return require(isValid, folders as string[])
    },
    exists: (path) => ask('exists', path),
    async spelledPath(path) {
      const spelled = await send({ kind: 'spell', path })
      return require(spelled === null || typeof spelled === 'string', spelled as string | null)
    },
    stat: async (path) => readInfo(await send({ kind: 'stat', path })),
    async readdir(path) {
      const entries = await send({ kind: 'list', path })
      const isValid = Array.isArray(entries) && entries.length <= maxDirectoryEntries
      return require(isValid, entries as unknown[]).map(readInfo)
    },
    writeFile: notSupported,
    writeFileBytes: notSupported,
    deleteFile: notSupported,
    rename: notSupported,
    copyFile: notSupported,
    scanDir: notSupported,
  }
}
