import { z } from 'zod'
import type { ObsidianImportCounts } from '#shared/channels/import.ts'
import { parseIpcInput } from '../../channels/index.ts'
import type { Context } from '../context.ts'
import { importObsidianVault } from './obsidian-import.ts'
import { isDrawing, isImage, isObsidianVault, isPdf, listFilesRecursive } from './obsidian-vault.ts'

const optionsSchema = z.object({
  sourcePath: z.string().min(1),
  useAsVault: z.boolean(),
  importImages: z.boolean(),
  importPdfs: z.boolean(),
  importExcalidraw: z.boolean(),
  importPreferences: z.boolean(),
})

export function registerObsidianImportHandlers({
  channels,
  desktop,
  getVaultPath,
  getMainPage,
}: Pick<Context, 'channels' | 'desktop' | 'getVaultPath' | 'getMainPage'>): void {
  channels.handle('obsidian-import-select-vault', async () => {
    if (!getMainPage()) return { success: false, error: 'No window' }
    const path = await desktop.dialogs.chooseFolder({ title: 'Select your Obsidian vault', button: 'Select Vault' })
    if (!path) return { success: false, canceled: true }
    const found = await listFilesRecursive(path)
    const stats: ObsidianImportCounts = {
      markdownCount: found.filter((file) => file.endsWith('.md')).length,
      imageCount: found.filter(isImage).length,
      pdfCount: found.filter(isPdf).length,
      excalidrawCount: found.filter(isDrawing).length,
    }
    return { success: true, path, isObsidianVault: isObsidianVault(path), stats }
  })

  channels.handle('obsidian-import-run', (_page, input) => {
    const options = parseIpcInput(optionsSchema, input, 'obsidian-import-run')
    return importObsidianVault(options, getVaultPath(), (progress) => {
      getMainPage()?.send('obsidian-import:progress', progress)
    })
  })
}
