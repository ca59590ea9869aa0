import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { extractWikilinks } from '#shared/markdown/index.ts'
import { openIndexDatabase, type Connection } from '../index.ts'
import { createBacklinksRepository, type BacklinksRepository } from './backlinks.ts'

let connection: Connection
let links: BacklinksRepository
beforeEach(() => {
  connection = openIndexDatabase(':memory:').getDb()
  links = createBacklinksRepository(connection, {
    iterateNotes: () => connection.prepare<[], { path: string }>('SELECT path FROM notes ORDER BY path').iterate(),
  })
})
afterEach(() => {
  connection.close()
  vi.restoreAllMocks()
})

const sources = (path: string, name: string) =>
  links.getBacklinksForNote(path, name).map((row) => `${row.source_path}:${row.line_number}`)

test('links are found by path, and by name in any letter case', () => {
  const resolve = (name: string) => (name === 'Work/Plan' ? '/v/Work/Plan.md' : null)
  links.updateBacklinksForNote(
    '/v/b.md',
    extractWikilinks('[[plan]] then [[plan|again]]\n[[Plan#Part]] [[Work/Plan]]'),
    resolve,
  )
  links.updateBacklinksForNote('/v/a.md', extractWikilinks('[[PLAN\u200e]]'))
  expect(sources('/v/Work/Plan.md', '\u2068Plan\u2069.md')).toEqual(['/v/b.md:2', '/v/a.md:1', '/v/b.md:1'])
  expect(links.getBacklinkCount('/v/Work/Plan.md', 'Plan.md')).toBe(2)
  expect(links.getAllBacklinks()).toHaveLength(4)
  expect(links.getBacklinksForNote('', 'plan').at(-1)?.context).toBe('[[plan]] then [[plan|again]]')

  const written = () => connection.prepare('SELECT total_changes()').pluck().get()
  const before = written()
  links.updateBacklinksForNote('/v/a.md', extractWikilinks('[[PLAN\u200e]]\nmore'))
  expect(written()).toBe(before)

  links.updateBacklinksForNote('/v/b.md', extractWikilinks('no links any more'))
  links.removeBacklinksForNote('/v/a.md')
  expect(links.getAllBacklinks()).toEqual([])
})

test('lookups use the indexes', () => {
  const prepare = vi.spyOn(connection, 'prepare')
  links.getBacklinkCount('/v/a.md', 'a')
  sources('/v/a.md', 'a')
  const queries = prepare.mock.calls.map(([query]) => query)
  prepare.mockRestore()
  for (const query of queries) {
    const values = Array.from(query.matchAll(/\?/g), () => '')
    const plan = connection.prepare(`EXPLAIN QUERY PLAN ${query}`).all(...values) as { detail: string }[]
    expect(plan.map((step) => step.detail).join('\n')).not.toMatch(/SCAN backlinks/)
  }
})

test('unlinked mentions are found in the files and can be linked', async () => {
  const folder = tempFolder()
  try {
    const add = (name: string, text: string, indexed = text) => {
      const path = join(folder, name)
      if (text) writeFileSync(path, text)
      connection.prepare('INSERT INTO notes (path) VALUES (?)').run(path)
      connection.prepare('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)').run(path, name, indexed)
      return path
    }
    const log = vi.spyOn(console, 'error').mockReturnValue()
    const own = add('Big Plan.md', 'Big Plan')
    const other = add('a.md', 'See the big plan.\r\n')
    add('gone.md', '', 'big plan')
    add('long.md', 'Big Plan '.repeat(150))
    add('other.md', 'big, or a plan')
    const found = await links.findUnlinkedMentions(own, 'Big Plan.md')
    expect(found).toHaveLength(100)
    expect(found[0]).toEqual({
      source_path: other,
      target_name: 'Big Plan',
      context: 'See the big plan.',
      line_number: 1,
    })
    expect(log).toHaveBeenCalledTimes(1)

    expect(await links.rewriteMentionAsWikilink(other, 1, 'Big Plan')).toEqual({
      success: true,
      line: 'See the [[big plan]].',
    })
    expect(readFileSync(other, 'utf8')).toBe('See the [[big plan]].\r\n')
    expect(await links.rewriteMentionAsWikilink(other, 1, 'Big Plan')).toEqual({
      success: false,
      error: 'already linked',
    })
    expect(await links.rewriteMentionAsWikilink(join(folder, 'gone.md'), 1, 'x')).toMatchObject({ success: false })
  } finally {
    rmSync(folder, { recursive: true })
  }
})
