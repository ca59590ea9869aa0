import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import type { ObsidianImportOptions, ObsidianImportProgress } from '#shared/channels/import.ts'
import { importObsidianVault } from './obsidian-import.ts'
import { readObsidianVaultSettings } from './obsidian-vault.ts'

const base = tempFolder()
const source = join(base, 'source')
const vault = join(base, 'vault')

function put(path: string, text = path) {
  mkdirSync(dirname(join(base, path)), { recursive: true })
  writeFileSync(join(base, path), text)
}

function filesBelow(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
    .sort()
}

const run = async (options: Partial<ObsidianImportOptions> = {}) => {
  const progress: ObsidianImportProgress[] = []
  const all = { importImages: true, importPdfs: true, importExcalidraw: true, importPreferences: true }
  const result = await importObsidianVault(
    { sourcePath: source, useAsVault: false, ...all, ...options },
    vault,
    (step) => void progress.push(step),
  )
  return { result, progress }
}

beforeEach(() => {
  rmSync(base, { recursive: true, force: true })
  for (const name of ['a.md', 'B/b.md', 'CAPITALS.MD', 'B/Plan.excalidraw.md', 'B/pic.png', 'C/pic.png', 'C/x.pdf']) {
    put(`source/${name}`)
  }
  put('source/.trash/old.md')
  put('source/.obsidian/app.json', '{"theme":"moonstone"}')
  put('source/.obsidian/hotkeys.json', '{"daily-notes":[{"modifiers":["Mod","Shift"],"key":"D"}],"switcher:open":[]}')
  put('vault/a.md', 'mine')
  put('vault/B/Plan.excalidraw.md', 'mine')
})
afterAll(() => rmSync(base, { recursive: true, force: true }))

test('copies into the open vault and replaces nothing', async () => {
  const { result, progress } = await run()
  expect(result).toEqual({
    success: true,
    markdownCount: 2,
    imageCount: 2,
    pdfCount: 1,
    excalidrawCount: 1,
    preferencesImported: true,
    errors: [],
    preferences: { theme: 'light', hotkeys: { 'shortcuts.dailyNote': 'mod+shift+d' } },
  })
  expect(filesBelow(vault)).toEqual([
    '.yorv/attachments/pic-1.png',
    '.yorv/attachments/pic.png',
    '.yorv/attachments/x.pdf',
    'B/Plan-1.excalidraw.md',
    'B/Plan.excalidraw.md',
    'B/b.md',
    'a-1.md',
    'a.md',
  ])
  expect(readFileSync(join(vault, 'a.md'), 'utf8')).toBe('mine')
  expect(progress).toHaveLength(7)
  expect(progress.at(-1)).toEqual({ phase: 'complete', current: 7, total: 7 })
})

test('gathers only images and documents when the folder itself becomes the vault', async () => {
  const before = filesBelow(source)
  const { result } = await run({ useAsVault: true, importPreferences: false })
  expect(result).toMatchObject({ success: true, markdownCount: 2, excalidrawCount: 1, preferencesImported: false })
  expect(filesBelow(source).filter((path) => !before.includes(path))).toEqual([
    '.yorv/attachments/pic-1.png',
    '.yorv/attachments/pic.png',
    '.yorv/attachments/x.pdf',
  ])
})

test('copies nothing from a folder around the vault', async () => {
  const { result } = await run({ sourcePath: base })
  expect(result).toMatchObject({ success: false, errors: ['A folder cannot be imported into itself.'] })
  expect(filesBelow(vault)).toEqual(['B/Plan.excalidraw.md', 'a.md'])
})

test('takes over what damaged settings still hold', async () => {
  put('source/.obsidian/app.json', '{')
  put(
    'source/.obsidian/hotkeys.json',
    '{"daily-notes":[{"modifiers":[],"key":"F5"}],"app:go-back":5,"app:go-forward":[]}',
  )
  expect(await readObsidianVaultSettings(source)).toEqual({ theme: null, hotkeys: { 'shortcuts.dailyNote': 'f5' } })
})
