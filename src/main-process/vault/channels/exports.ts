import { fileURLToPath } from 'node:url'
import type { Asset, FileFilter } from '#desktop'
import { errorText, type IpcResult } from '#shared/result.ts'
import {
  exportHtmlSchema,
  exportMarkdownSchema,
  logIpcValidationRejection,
  nonEmptyStringSchema,
} from '../../channels/index.ts'
import { assetMimeType, createAssetHandler, readAsset } from '../../pages/index.ts'
import type { Context } from '../../start/context.ts'
import { createLockedFileApi, type FileApi } from '../files/index.ts'
import { isPathInside } from '../is-path-inside.ts'

type Given = Pick<Context, 'channels' | 'desktop' | 'getVaultPath'>
type Exported = IpcResult<{ path: string }>

const PDF: FileFilter = { name: 'PDF', extensions: ['pdf'] }

/**
 * A page that comes from a server may not even ask for files of this machine: Chromium refuses before anybody could
 * answer. So the pictures of an exported note go by a scheme of their own.
 */
const withFilePictures = (html: string) => html.replace(/(<img\b[^>]*?\ssrc=")file:/gi, '$1yorv-file:')

/** Pictures of an exported note: files of the open vault and nothing else of this machine. */
function pictures(files: FileApi, getVaultPath: () => string | null) {
  const handler = createAssetHandler({ getVaultPath })
  return async (url: string): Promise<Asset | null> => {
    const vault = getVaultPath()
    if (!vault) return null
    if (!url.startsWith('yorv-file:')) return readAsset(handler, url)
    const path = fileURLToPath(url.replace('yorv-file:', 'file:'))
    if (!isPathInside(path, vault)) return null
    return { status: 200, contentType: assetMimeType(path), body: await files.readFileBytes(path) }
  }
}

export function registerExportHandlers({ channels, desktop, getVaultPath }: Given) {
  const files = createLockedFileApi()
  const asset = pictures(files, getVaultPath)

  async function save(name: string, filter: FileFilter, make: () => Promise<Uint8Array> | string): Promise<Exported> {
    try {
      const path = await desktop.dialogs.saveFile({ title: 'Export', name, filter })
      if (!path) return { success: false }
      const content = await make()
      if (typeof content === 'string') await files.writeFile(path, content)
      else await files.writeFileBytes(path, content)
      return { success: true, path }
    } catch (error) {
      return { success: false, error: errorText(error) }
    }
  }

  function rejected(channel: string, reason: string) {
    logIpcValidationRejection(channel, reason)
    return { success: false, error: 'invalid input' } as const
  }

  for (const [channel, landscapeSlides] of [
    ['export-to-pdf', false],
    ['export-presentation-pdf', true],
  ] as const) {
    channels.handle(channel, (_page, html, suggestedName) => {
      const input = exportHtmlSchema.safeParse({ html, suggestedName })
      if (!input.success) return rejected(channel, input.error.message)
      return save(suggestedName, PDF, () => desktop.pdf(withFilePictures(html), { landscapeSlides, asset }))
    })
  }
  channels.handle('export-to-html', (_page, html, suggestedName) => {
    const input = exportHtmlSchema.safeParse({ html, suggestedName })
    if (!input.success) return rejected('export-to-html', input.error.message)
    return save(suggestedName, { name: 'HTML', extensions: ['html'] }, () => html)
  })
  channels.handle('export-to-markdown', (_page, content, suggestedName) => {
    const input = exportMarkdownSchema.safeParse({ content, suggestedName })
    if (!input.success) return rejected('export-to-markdown', input.error.message)
    return save(suggestedName, { name: 'Markdown', extensions: ['md'] }, () => content)
  })
  channels.handle('print-note', async (_page, html) => {
    if (!nonEmptyStringSchema.safeParse(html).success) return rejected('print-note', 'html must be non-empty string')
    try {
      const { success, error } = await desktop.print(withFilePictures(html), asset)
      return success ? { success } : { success, error: error ?? 'Print cancelled' }
    } catch (error) {
      return { success: false, error: errorText(error) }
    }
  })
}
