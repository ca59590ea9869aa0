import { basename, dirname, join, relative } from 'node:path'
import type {
  ObsidianImportCounts,
  ObsidianImportOptions,
  ObsidianImportProgress,
  ObsidianImportResult,
} from '#shared/channels/import.ts'
import { splitFileName, takeFreeName, unlessTaken } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { createLocalFileSystem, resolvePathAliases, withLockedFileAccess } from '../files/index.ts'
import { isPathInside } from '../is-path-inside.ts'
import { copyWithoutReplacing } from './copy-without-replacing.ts'
import {
  isDrawing,
  isImage,
  isNote,
  isObsidianVault,
  isPdf,
  listFilesRecursive,
  readObsidianVaultSettings,
} from './obsidian-vault.ts'

/** Each slice locks the vault, and saves have to wait for it. */
const LONGEST_SLICE = 100

interface Kind {
  phase: Exclude<ObsidianImportProgress['phase'], 'complete'>
  count: keyof ObsidianImportCounts
  noun: string
  matches(path: string): boolean
  wanted: boolean
  /** Whether the file keeps its relative path. Other files go into the attachments folder. */
  hasPlace: boolean
}

const kindsOf = (options: ObsidianImportOptions): Kind[] => [
  { phase: 'markdown', count: 'markdownCount', noun: '', matches: isNote, wanted: true, hasPlace: true },
  {
    phase: 'images',
    count: 'imageCount',
    noun: 'image ',
    matches: isImage,
    wanted: options.importImages,
    hasPlace: false,
  },
  { phase: 'pdfs', count: 'pdfCount', noun: 'PDF ', matches: isPdf, wanted: options.importPdfs, hasPlace: false },
  {
    phase: 'excalidraw',
    count: 'excalidrawCount',
    noun: 'Excalidraw file ',
    matches: isDrawing,
    wanted: options.importExcalidraw,
    hasPlace: true,
  },
]

const emptyImportResult = (...errors: string[]): ObsidianImportResult => ({
  success: errors.length === 0,
  markdownCount: 0,
  imageCount: 0,
  pdfCount: 0,
  excalidrawCount: 0,
  preferencesImported: false,
  errors,
})

/** The caller has locked the vault, so the file access must not lock anything. */
const files = createLocalFileSystem()

async function copyToFreeName(source: string, folder: string): Promise<void> {
  await files.mkdir(folder)
  const name = basename(source)
  // The number goes before the whole suffix, since "Plan.excalidraw-1.md" would not be a drawing.
  const [stem, extension] = splitFileName(name)
  await takeFreeName(
    join(folder, name),
    (count) => join(folder, `${stem}-${count}${extension}`),
    (target) => unlessTaken(target, copyWithoutReplacing(files, source, target)),
  )
}

/** Copies notes and their attachments from another program's vault, or prepares that vault for use in Yorv. */
export async function importObsidianVault(
  options: ObsidianImportOptions,
  openVault: string | null,
  report: (progress: ObsidianImportProgress) => void,
): Promise<ObsidianImportResult> {
  const { sourcePath: source, useAsVault } = options
  const vault = useAsVault ? source : openVault
  if (!vault) return emptyImportResult('No vault path set')
  const result = emptyImportResult()

  async function copyAll(paths: string[], copy: (path: string) => Promise<void>): Promise<void> {
    let next = 0
    while (next < paths.length) {
      await withLockedFileAccess([source, vault!], async () => {
        const end = performance.now() + LONGEST_SLICE
        while (next < paths.length && performance.now() < end) await copy(paths[next++]!)
      })
    }
  }

  try {
    if (!useAsVault && isPathInside(resolvePathAliases(vault)[1], resolvePathAliases(source)[1])) {
      return emptyImportResult('A folder cannot be imported into itself.')
    }
    const found = await listFilesRecursive(source)
    const total = found.length
    let current = 0
    for (const { phase, count, noun, matches, wanted, hasPlace } of kindsOf(options)) {
      if (!wanted) continue
      const paths = found.filter(matches)
      if (useAsVault && hasPlace) {
        result[count] = paths.length
        current += paths.length
        report({ phase, current, total })
        continue
      }
      await copyAll(paths, async (path) => {
        const fileName = basename(path)
        try {
          const folder = hasPlace ? join(vault, relative(source, dirname(path))) : join(vault, '.yorv', 'attachments')
          await copyToFreeName(path, folder)
          result[count] += 1
        } catch (error) {
          result.errors.push(`Failed to ${useAsVault ? 'organize' : 'copy'} ${noun}${fileName}: ${errorText(error)}`)
        }
        current += 1
        report({ phase, current, total, fileName })
      })
    }
    if (options.importPreferences && isObsidianVault(source)) {
      result.preferences = await readObsidianVaultSettings(source)
      result.preferencesImported = true
    }
    report({ phase: 'complete', current: total, total })
  } catch (error) {
    result.success = false
    result.errors.push(`Import failed: ${errorText(error)}`)
  }
  return result
}
