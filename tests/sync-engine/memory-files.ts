import type { FileInfo } from '#shared/channels/index.ts'
import type { FileApi } from '#shared/files/index.ts'
import { pathIdentityKey } from '#shared/paths/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'

const refuse = async (): Promise<never> => {
  throw new Error('file_operation_not_supported')
}

/**
 * A folder in memory, as the main process offers one to the engine. `effect` is called before each change.
 * A null stands for a link, at which all calls fail.
 */
export function memoryFiles(root: string, files: Map<string, Uint8Array | null>, effect: () => void): FileApi {
  const relative = (path: string) => path.slice(root.length)
  const contentAt = (path: string) => {
    const content = files.get(relative(path))
    if (!content) throw new Error('file_native_operation_failed')
    return content
  }
  const below = (folder: string) => [...files.keys()].filter((path) => path.startsWith(`${relative(folder)}/`))
  const exists = (path: string) => {
    if (files.get(relative(path)) === null) throw new Error('file_native_operation_failed')
    return files.has(relative(path)) || below(path).length > 0
  }
  const put = (path: string, content: Uint8Array) => {
    if (exists(path)) throw new Error('file_native_operation_failed')
    files.set(relative(path), content)
  }
  const describe = (path: string): FileInfo => {
    const content = files.get(relative(path))
    return {
      name: path.slice(path.lastIndexOf('/') + 1),
      path,
      isDirectory: content === undefined,
      isSymbolicLink: content === null,
      modified: new Date(0),
      created: new Date(0),
      size: content?.length ?? 0,
      changeToken: '',
    }
  }
  return {
    readFile: refuse,
    readFileBytes: async (path) => contentAt(path).slice(),
    readStableFileBytes: async (path) => contentAt(path).slice(),
    hashStableFile: async (path) => ({ byteLength: contentAt(path).length, sha256: sha256Hex(contentAt(path)) }),
    writeFile: refuse,
    writeFileBytes: refuse,
    async writeFileBytesNoReplace(path, bytes) {
      effect()
      put(path, bytes.slice())
    },
    deleteFile: refuse,
    rename: refuse,
    async renameNoReplace(from, to) {
      effect()
      put(to, contentAt(from))
      files.delete(relative(from))
    },
    mkdir: async () => {},
    removeEmptyDirectory: async () => {},
    exists: async (path) => exists(path),
    async spelledPath(path) {
      if (exists(path)) return path
      const key = pathIdentityKey(relative(path))
      const alike = [...files.keys()].filter((other) => pathIdentityKey(other) === key)
      return alike.length > 1 ? null : root + (alike[0] ?? relative(path))
    },
    stat: async (path) => describe(path),
    async readdir(path) {
      const start = relative(path).length + 1
      const names = new Set(below(path).map((file) => file.slice(start).split('/')[0]!))
      return Array.from(names, (name) => describe(`${path}/${name}`))
    },
    copyFile: refuse,
    scanDir: refuse,
  }
}
