import type { FsDriver } from './files.ts'

/** Hooks around changes of the vault's files. `Info` is the type that `fileInfo` returns. */
export interface MutationHooks<Info = unknown> {
  fileInfo?(path: string): Info
  afterWrite?(path: string, info: Info | null): unknown
  afterWriteBytes?(path: string, info: Info | null): unknown
  afterDelete?(path: string): unknown
  /** If it throws, the file isn't renamed. */
  beforeRename?(oldPath: string, newPath: string): unknown
  renameFailed?(oldPath: string, newPath: string): unknown
  afterRename?(oldPath: string, newPath: string): unknown
  afterCopy?(source: string, target: string, info: Info | null): unknown
}

export function createVaultFsDriver<Info>(inner: FsDriver, hooks: MutationHooks<Info> = {}): FsDriver {
  const infoOf = (path: string): Info | null => {
    try {
      return hooks.fileInfo?.(path) ?? null
    } catch {
      return null
    }
  }
  /** For hooks after the change: the file has changed, so an error in them must not be reported as a failed change. */
  const detached = async (hook: () => unknown) => {
    try {
      await hook()
    } catch (error) {
      console.error('[VaultFsDriver] mutation hook failed:', error)
    }
  }
  const { writeFileBytes } = inner

  return {
    ...inner,
    async writeFile(path, text) {
      await inner.writeFile(path, text)
      if (hooks.afterWrite) void detached(() => hooks.afterWrite?.(path, infoOf(path)))
    },
    ...(writeFileBytes && {
      async writeFileBytes(path: string, bytes: Uint8Array) {
        await writeFileBytes(path, bytes)
        if (hooks.afterWriteBytes) void detached(() => hooks.afterWriteBytes?.(path, infoOf(path)))
      },
    }),
    async deleteFile(path) {
      await inner.deleteFile(path)
      void detached(() => hooks.afterDelete?.(path))
    },
    async rename(oldPath, newPath) {
      await hooks.beforeRename?.(oldPath, newPath)
      try {
        // On a case-insensitive disk, a name that differs only in case is the same file.
        const taken = (await inner.exists(newPath)) && !(await inner.isSameFile?.(oldPath, newPath))
        if (taken) throw new Error('Rename target already exists.')
        await inner.rename(oldPath, newPath)
      } catch (error) {
        try {
          await hooks.renameFailed?.(oldPath, newPath)
        } catch {
          // The caller should get the error of the rename, not that of the hook.
        }
        throw error
      }
      await hooks.afterRename?.(oldPath, newPath)
    },
    async copyFile(source, target) {
      await inner.copyFile(source, target)
      if (hooks.afterCopy) void detached(() => hooks.afterCopy?.(source, target, infoOf(target)))
    },
  }
}
