import { expect, test } from 'vitest'
import { FileIndex, vaultFileOf } from './file-index.ts'

const paths = [
  'Budget.md',
  'Work/Plan.md',
  'Home/Plan.md',
  'C.md',
  'C# notes.md',
  'Pictures/lamp.png',
  'Home/lamp.png',
  'Book- Dune.md',
  'Home/What-.md',
  'AC-DC.md',
  'Safe/Will.md.yorv-lock',
  'Notes.md',
  'Old/notes.md',
  'Übung.md'.normalize('NFD'),
  '\u200eReport\u200f.md',
  'Sent/\u2068Letter\u2069.md',
  'Letter.md',
]
const { names } = new FileIndex(
  '/v',
  paths.map((path) => vaultFileOf({ path: `/v/${path}`, isDirectory: false })),
)

test.each([
  ['budget', 'Budget.md', ''],
  ['Budget.md', 'Budget.md', ''],
  ['Budget#Lamps', 'Budget.md', 'Lamps'],
  ['Budget # ^b1', 'Budget.md', '^b1'],
  ['Budget#Lamps#Oil', 'Budget.md', 'Lamps#Oil'],
  ['Home/Plan#Goals', 'Home/Plan.md', 'Goals'],
  ['C# notes', 'C# notes.md', ''],
  ['C# notes#Types', 'C# notes.md', 'Types'],
  ['lamp.png', 'Pictures/lamp.png', ''],
  ['will#Heirs', 'Safe/Will.md.yorv-lock', 'Heirs'],
  ['Safe/Will.md', 'Safe/Will.md.yorv-lock', ''],
  ['Notes', 'Notes.md', ''],
  ['notes', 'Old/notes.md', ''],
  ['NOTES', 'Notes.md', ''],
  ['übung', 'Übung.md'.normalize('NFD'), ''],
  ['report#Lamps', '\u200eReport\u200f.md', 'Lamps'],
  ['\u2068Budget\u2069', 'Budget.md', ''],
  ['Letter', 'Letter.md', ''],
  ['\u2068Letter\u2069', 'Sent/\u2068Letter\u2069.md', ''],
  ['../Home/Plan', 'Home/Plan.md', ''],
  ['/Budget', 'Budget.md', ''],
  ['Garden/Plan', undefined, undefined],
  ['#Lamps', undefined, undefined],
])('[[%s]] leads to %s, %s', (target, path, anchor) => {
  const place = names.locate(target)
  expect([place?.file.path.slice('/v/'.length), place?.anchor]).toEqual([path, anchor])
})

test.each([
  ['Plan', 'Home/Garden.md', 'Home/Plan.md'],
  ['plan', 'Work/Garden.md', 'Work/Plan.md'],
  ['Plan', 'Garden.md', 'Work/Plan.md'],
  ['Work/Plan', 'Home/Garden.md', 'Work/Plan.md'],
  ['lamp.png', 'Home/Garden.md', 'Home/lamp.png'],
  ['lamp.png', 'Work/Garden.md', 'Pictures/lamp.png'],
  ['Book: Dune', 'Garden.md', 'Book- Dune.md'],
  ['Home/What?', 'Garden.md', 'Home/What-.md'],
  ['AC/DC', 'Garden.md', 'AC-DC.md'],
])('[[%s]] in %s leads to %s', (target, from, path) => {
  expect(names.find(target, `/v/${from}`)?.path).toBe(`/v/${path}`)
})

test('a link with a folder finds a note that came later, and not one that has gone', () => {
  const find = () => names.locate('New/Plan')?.file.path
  const file = vaultFileOf({ path: '/v/New/Plan.md', isDirectory: false })
  const found = [find()]
  names.add(file)
  found.push(find())
  names.remove(file)
  expect([...found, find()]).toEqual([undefined, '/v/New/Plan.md', undefined])
})

test('a link finds its note after the folder was renamed, unless it may mean another one', () => {
  const files = ['/v/Work/Plan.md', '/v/Work/Old/List.md', '/v/Home/Budget.md', '/v/Work/Budget.md']
  const index = new FileIndex(
    '/v',
    files.map((path) => vaultFileOf({ path, isDirectory: false })),
  )
  const find = (...targets: string[]) => targets.map((target) => index.names.locate(target)?.file.path)
  expect(find('Work/Plan#Goals', 'Work/Old/List')).toEqual(['/v/Work/Plan.md', '/v/Work/Old/List.md'])
  index.rename('/v/Work', '/v/Office')
  expect(find('Work/Plan#Goals', 'Work/Old/List', 'Work/Budget')).toEqual([
    '/v/Office/Plan.md',
    '/v/Office/Old/List.md',
    undefined,
  ])
  // A link to an existing folder means a new note in it.
  expect(find('Home/Plan')).toEqual([undefined])
  index.add(vaultFileOf({ path: '/v/Work', isDirectory: true }))
  expect(find('Work/Plan')).toEqual([undefined])
})
