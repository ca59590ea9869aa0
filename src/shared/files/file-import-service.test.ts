import { afterEach, expect, test, vi } from 'vitest'
import { forwardSlashPath } from '../paths/index.ts'
import { FileImportService, type ImportFiles } from './file-import-service.ts'

/** Paths that end in a slash are folders. As on Windows, backslashes are read, too. */
function disk(...paths: string[]) {
  const all = new Set(paths)
  const files: ImportFiles = {
    exists: async (given) => {
      const path = forwardSlashPath(given)
      return all.has(path) || all.has(`${path}/`)
    },
    stat: async (given) => {
      const path = forwardSlashPath(given)
      if (!(await files.exists(path))) throw new Error(`ENOENT: ${path}`)
      return { isDirectory: all.has(`${path}/`) }
    },
    mkdir: async (path) => void all.add(`${path}/`),
    async copyFile(_source, target) {
      if (all.has(target)) throw Object.assign(new Error('taken'), { code: 'EEXIST' })
      all.add(target)
    },
    readdir: async (given) =>
      [...all].flatMap((path) => {
        const folder = forwardSlashPath(given)
        const [, name, isDirectory] =
          (path.startsWith(`${folder}/`) && /^([^/]+)(\/?)$/.exec(path.slice(folder.length + 1))) || []
        return name ? [{ name, isDirectory: Boolean(isDirectory) }] : []
      }),
  }
  return { files, all }
}

afterEach(() => void vi.restoreAllMocks())

test('files and whole folders come in under a free name', async () => {
  const { files, all } = disk(
    '/v/',
    '/v/a.tar.gz',
    '/v/a.tar (1).gz',
    '/v/README',
    '/v/Photos/',
    '/x/a.tar.gz',
    '/x/README',
  )
  for (const path of ['/x/Photos/', '/x/Photos/.hidden', '/x/Photos/2026/', '/x/Photos/2026/one.jpg']) all.add(path)
  const imported = []
  for (const source of ['/x/a.tar.gz', '/x/README', '\\x\\Photos'])
    imported.push(await FileImportService.create(files, source, '/v'))
  expect(imported).toEqual([
    { success: true, path: '/v/a.tar (2).gz', isDirectory: false },
    { success: true, path: '/v/README (1)', isDirectory: false },
    { success: true, path: '/v/Photos (1)', isDirectory: true },
  ])
  expect([...all].filter((path) => path.startsWith('/v/Photos (1)/')).sort()).toEqual(
    ['', '.hidden', '2026/', '2026/one.jpg'].map((name) => `/v/Photos (1)/${name}`),
  )
})

test('a folder that holds the vault is not copied into itself without end', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { files, all } = disk('/home/', '/home/v/')
  expect(await FileImportService.create(files, '/home', '/home/v')).toMatchObject({ success: false })
  expect(all.size).toBe(2)
})
