import { lstat, rm, unlink } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import type { VaultEntry } from '#shared/channels'
import { forwardSlashPath, isLockedFilePath, LOCKED_FILE_SUFFIX } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { recordProtectionReplacement } from '../../blob-sync/index.ts'
import {
  confirmDialogSchema,
  createFolderSchema,
  freshVaultSchema,
  importExternalFileSchema,
  logIpcValidationRejection,
  moveFileSchema,
  nonEmptyStringSchema,
  renameFileSchema,
} from '../../channels/index.ts'
import { renameInVault } from '../../runtime/index.ts'
import { askInPage } from '../../shell/questions.ts'
import type { Context } from '../../start/context.ts'
import { createLockedFileApi, type FileApi, withLockedFileAccess } from '../files/index.ts'
import { CreateFreshVaultService, FileImportService, FolderService, NoteFileService } from '../notes/index.ts'
import { registerProtectionHandlers, withGivingWay, writeEncrypted } from '../protection/index.ts'
import type { VaultServices } from '../subject.ts'
import { documentsFolder } from './documents-folder.ts'
import { registerExportHandlers } from './exports.ts'
import { listSystemFonts } from './fonts.ts'
import { moveAcrossProtection } from './move-across-protection.ts'

const INVALID = { success: false, error: 'invalid input' } as const

/** What a window does with the vault as a user would; every input is checked, and refusals are answers. */
export function registerVaultFileHandlers(context: Context & VaultServices) {
  const { channels, desktop, index, protection, getVaultPath, assertInsideVault, getMainPage, getSetting } = context
  // The words of a note that is now locked go.
  const files = withGivingWay(createLockedFileApi(), ({ from, to }) =>
    index.moveNotePaths(from, to, { keepText: !isLockedFilePath(to) }),
  )
  /** Renames that take the index and open protection sessions along. */
  const withIndex: FileApi = {
    ...files,
    rename: async (from, to) => void (await renameInVault(context, files, from, to)),
  }

  function reject(channel: string, reason: string): typeof INVALID
  function reject<Answer>(channel: string, reason: string, answer: Answer): Answer
  function reject(channel: string, reason: string, answer: unknown = INVALID) {
    logIpcValidationRejection(channel, reason)
    return answer
  }
  const isText = (value: unknown): value is string => nonEmptyStringSchema.safeParse(value).success

  async function tellAdded(path: string) {
    const info = await files.stat(path).catch(() => null)
    if (!info) return
    const { name, isDirectory, modified, created, size } = info
    const entry: VaultEntry = { name, path, isDirectory, modified, created, size: isDirectory ? 0 : size }
    getMainPage()?.send('file-added', entry)
  }

  registerExportHandlers(context)
  registerProtectionHandlers({
    ...context,
    files,
    sessions: protection,
    recordProtectionReplacement: (replacement) =>
      void recordProtectionReplacement(context.getDb, getVaultPath(), replacement),
  })

  channels.handle('list-vault-folders', (_page, path) =>
    isText(path)
      ? FolderService.list(files, path)
      : { ...reject('list-vault-folders', 'vaultPath must be non-empty string'), folders: [] },
  )
  channels.handle('list-system-fonts', listSystemFonts)

  channels.handle('create-fresh-vault', (_page, seedFiles, dirName) => {
    const input = freshVaultSchema.safeParse({ seedFiles, dirName })
    if (!input.success) return reject('create-fresh-vault', input.error.message)
    return CreateFreshVaultService.call(files, documentsFolder(), seedFiles, dirName)
  })

  channels.handle('select-folder', async () => {
    const path = await desktop.dialogs.chooseFolder({ title: 'Choose a folder', start: getVaultPath() ?? homedir() })
    return path && forwardSlashPath(path)
  })
  channels.handle('path-exists', (_page, path) => NoteFileService.existsDirectory(files, path))

  channels.handle('read-directory', (_page, path) => {
    if (!isText(path)) return reject('read-directory', 'dirPath must be non-empty string', [])
    assertInsideVault(path)
    return FolderService.read(files, path)
  })

  channels.handle('read-file', async (_page, path) => {
    if (!isText(path)) return reject('read-file', 'filePath must be non-empty string', null)
    assertInsideVault(path)
    const read = await protection.readProtectedFile(path)
    return read.handled ? read.content : NoteFileService.read(files, path)
  })

  channels.handle('write-file', async (_page, path, content) => {
    if (!isText(path) || typeof content !== 'string') {
      return reject('write-file', 'filePath must be non-empty string and content must be string', false)
    }
    assertInsideVault(path)
    const { handled, ok } = await protection.writeProtectedFile(path, content)
    return handled ? ok : NoteFileService.write(files, path, content)
  })

  channels.handle('delete-file', async (_page, given) => {
    if (!isText(given)) return reject('delete-file', 'filePath must be non-empty string')
    assertInsideVault(given)
    const path = resolve(given)
    try {
      const isFolder = await withLockedFileAccess([path], async () => {
        // A link to a folder is the link, not the folder: only the link goes.
        const folder = await lstat(path).then((entry) => entry.isDirectory())
        if (getSetting('files.trashInsteadOfDelete', true)) await desktop.moveToTrash(path)
        else if (folder) await rm(path, { recursive: true })
        else await unlink(path)
        return folder
      })
      protection.forgetProtectedKeysUnder(path)
      if (isFolder) getMainPage()?.send('file-deleted', { path: forwardSlashPath(path) })
      return { success: true }
    } catch (error) {
      console.error('[Main] Error deleting:', error)
      return { success: false, error: errorText(error) }
    }
  })

  channels.handle('rename-file', async (_page, oldPath, newName) => {
    const input = renameFileSchema.safeParse({ oldPath, newName })
    if (!input.success) return reject('rename-file', input.error.message)
    assertInsideVault(oldPath)
    assertInsideVault(join(dirname(oldPath), newName))
    const renamed = await NoteFileService.rename(withIndex, oldPath, newName)
    if (renamed.success) {
      getMainPage()?.send('file-renamed', { oldPath: forwardSlashPath(oldPath), newPath: renamed.newPath })
    }
    return renamed
  })

  channels.handle('move-file', async (_page, sourcePath, targetDir) => {
    const input = moveFileSchema.safeParse({ sourcePath, targetDir })
    if (!input.success) return reject('move-file', input.error.message)
    assertInsideVault(sourcePath)
    assertInsideVault(targetDir)
    const source = forwardSlashPath(sourcePath)
    context.pendingRenames.add(source)
    const moved = await moveAcrossProtection(
      {
        files,
        sessions: protection,
        getVaultPath,
        move: (from, folder) => NoteFileService.move(withIndex, from, folder),
      },
      source,
      targetDir,
    ).finally(() => setTimeout(() => context.pendingRenames.delete(source), 1000).unref())
    if (moved.success) {
      protection.moveProtectedKeys(source, moved.newPath)
      getMainPage()?.send('file-renamed', { oldPath: source, newPath: moved.newPath })
    }
    return moved
  })

  channels.handle('import-external-file', async (_page, sourcePath, targetDir) => {
    const input = importExternalFileSchema.safeParse({ sourcePath, targetDir })
    if (!input.success) return reject('import-external-file', input.error.message)
    assertInsideVault(targetDir)
    const root = await protection.findProtectedRootOf(targetDir)
    if (root) return importIntoProtected(sourcePath, targetDir, protection.getProtectedRootKey(root.rootPath))
    const imported = await FileImportService.create(files, sourcePath, targetDir)
    if (imported.success) await tellAdded(imported.path)
    return imported
  })

  async function importIntoProtected(source: string, targetDir: string, key: Uint8Array | null) {
    if (!key) return { success: false, error: 'Unlock the protected folder before importing files into it.' } as const
    try {
      const path = `${forwardSlashPath(targetDir)}/${basename(forwardSlashPath(source))}${LOCKED_FILE_SUFFIX}`
      const bytes = await files.readFileBytes(source)
      if (await files.exists(path)) {
        return { success: false, error: 'A file with that name already exists in the target folder' } as const
      }
      await writeEncrypted(files, key, path, bytes)
      await tellAdded(path)
      return { success: true, path } as const
    } catch (error) {
      console.error('[protected-files] encrypted import failed:', error)
      return { success: false, error: 'Could not import into the protected folder.' } as const
    }
  }

  channels.handle('create-folder', async (_page, parentPath, folderName) => {
    const input = createFolderSchema.safeParse({ parentPath, folderName })
    if (!input.success) return reject('create-folder', input.error.message)
    assertInsideVault(join(parentPath, folderName))
    const created = await FolderService.create(files, parentPath, folderName)
    if (created.success) await tellAdded(created.path)
    return created
  })

  channels.handle('show-confirm-dialog', (page, question) => {
    const input = confirmDialogSchema.safeParse(question)
    if (!input.success) return reject('show-confirm-dialog', input.error.message, 0)
    const { title, message, buttons = ['Cancel', 'OK'] } = input.data
    return askInPage(page, { title, message, buttons })
  })

  channels.handle('show-in-finder', (_page, path) => {
    if (!isText(path)) return reject('show-in-finder', 'filePath must be non-empty string', false)
    try {
      assertInsideVault(path)
      desktop.showInFolder(path)
      return true
    } catch (error) {
      console.error('[Main] Error showing in finder:', error)
      return false
    }
  })

  channels.handle('start-native-drag', async (page, path) => {
    if (!isText(path)) return reject('start-native-drag', 'filePath must be non-empty string')
    try {
      assertInsideVault(path)
      await context.windows.byId(page.windowId)?.dragOut([path])
      return { success: true }
    } catch (error) {
      console.error('[Main] Error starting native drag:', error)
      return { success: false, error: errorText(error) }
    }
  })
}
