import { expect, test } from 'vitest'
import {
  getFileType,
  getMimeType,
  isBoardPath,
  isDrawingPath,
  isMarkdownNotePath,
  isVaultContentFile,
  noteFileSuffix,
  splitFileName,
  stripLockedSuffix,
} from './file-kinds.ts'
import { deduplicateFilename, noteBaseName, pathBaseName, pathDirName } from './path-text.ts'

test.each([
  // name, kind, vault content, suffix kept by a rename, title
  ['Note.MD', 'note', true, '.MD', 'Note'],
  ['Sketch.excalidraw.md', 'drawing', true, '.excalidraw.md', 'Sketch'],
  ['Board.BRAIN.yorv-lock', '', true, '.BRAIN.yorv-lock', 'Board.BRAIN.yorv-lock'],
  ['Map.brain', 'board', true, '.brain', 'Map'],
  ['scan.PDF', '', true, '', 'scan.PDF'],
  ['song.mp3', '', false, '', 'song.mp3'],
  ['Trip.md (kept copy a1)', 'note', true, '.md (kept copy a1)', 'Trip.md (kept copy a1)'],
  [
    'Map.excalidraw (kept copy a1).md',
    'drawing',
    true,
    '.excalidraw (kept copy a1).md',
    'Map.excalidraw (kept copy a1)',
  ],
  ['Trip.md (kept safe)', '', false, '', 'Trip.md (kept safe)'],
  ['folder.yorv-keys', '', false, '', 'folder.yorv-keys'],
])('%s', (name, kind, content, suffix, title) => {
  const kinds = [isMarkdownNotePath(name) && 'note', isDrawingPath(name) && 'drawing', isBoardPath(name) && 'board']
  expect([kinds.filter(Boolean).join(), isVaultContentFile(name), noteFileSuffix(name), noteBaseName(name)]).toEqual([
    kind,
    content,
    suffix,
    title,
  ])
})

test.each([
  ['Trip', '.md.yorv-lock'],
  ['Sketch', '.Excalidraw.md'],
  ['v1.2 plan', '.markdown'],
  ['scan', '.pdf.yorv-lock'],
  ['plain', '.yorv-lock'],
  ['.hidden', ''],
  ['.excalidraw', '.md'],
])('the name of a copy of "%s%s" keeps the whole ending', (stem, ending) => {
  expect(splitFileName(stem + ending)).toEqual([stem, ending])
})

test('attachments by extension', () => {
  const names = ['clip.webm', 'a.ICO', '/a.b/readme', 'plain', 'x.constructor']
  expect(names.map((name) => [getFileType(name), getMimeType(name)])).toEqual([
    ['video', 'audio/webm'],
    ['image', 'application/octet-stream'],
    ['file', 'application/octet-stream'],
    ['file', 'application/octet-stream'],
    ['file', 'application/octet-stream'],
  ])
})

test('names and folders', () => {
  const free = (name: string, ...taken: string[]) =>
    deduplicateFilename('/v', name, (path) => taken.includes(path.slice('/v/'.length)))
  expect([
    free('photo.png', 'photo.png', 'photo-1.png'),
    free('archive.tar.gz', 'archive.tar.gz'),
    free('README', 'README'),
    free('.env', '.env'),
    stripLockedSuffix('Secret.md.yorv-lock'),
    pathBaseName('notes/'),
    pathBaseName('C:\\Vault\\a.md'),
    pathDirName('C:\\Vault\\a.md'),
    pathDirName('a.md'),
  ]).toEqual(['photo-2.png', 'archive.tar-1.gz', 'README-1', '-1.env', 'Secret.md', 'notes/', 'a.md', 'C:/Vault', ''])
})
