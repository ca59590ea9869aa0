import { expect, test } from 'vitest'
import type { NoteEdit } from '#shared/notes/index.ts'
import { createQuickCaptureFacade } from './quick-capture-facade.ts'
import type { QuickCaptureAdapter } from './quick-capture-notes.ts'
import { titleForContent } from './title-from-content.ts'

test.each([
  ['Réunion demain avec Zoë', 'Réunion demain avec Zoë'],
  ['Позвонить маме', 'Позвонить маме'],
  ['明日の会議', '明日の会議'],
  ['- [ ] Buy **oat** milk', 'Buy oat milk'],
  ['- [x] Paid', 'Paid'],
  ['Call the harbour. Ana knows the number.', 'Call the harbour'],
  ['Dr. Meyer on 3. May', 'Dr. Meyer on 3. May'],
  ['3. May: Dr. Meyer', '3. May Dr. Meyer'],
  ['Hafenstr. 5, Tel. 030 1234', 'Hafenstr. 5, Tel. 030 1234'],
  ['Réunion demain.', 'Réunion demain'],
  ['Where is the key? Ask Zoë', 'Where is the key'],
  ['Done! Now home', 'Done!'],
  ['## Boat\nnew rope', 'Boat new rope'],
  ['...and then it rained', 'and then it rained'],
  ['[The pier](https://example.com/a) at dusk', 'The pier at dusk'],
  ['The harbour master wants the papers before the end of May', 'The harbour master wants the papers'],
  ['🎉🎉', expect.stringMatching(/^Quick Note .*\d/)],
])('%s is named %s', (content, title) => expect(titleForContent(content)).toEqual(title))

function facade(adapter: QuickCaptureAdapter, { remembers = true } = {}) {
  const mirrored: string[] = []
  const stored = new Map<string, string>()
  const port = {
    adapter,
    recentTargetsStorage: {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => void stored.set(key, value),
    },
    shouldStoreRecentFiles: () => remembers,
    hide: async () => {},
    show: async () => {},
    onQuickCapture: () => () => {},
  }
  const recordInboxCapture = async (text: string) => void mirrored.push(text)
  return { mirrored, stored, ...createQuickCaptureFacade({ getPlatform: () => port, recordInboxCapture }) }
}

test('what is appended stands below the newest text, and words of protected notes stand nowhere else', async () => {
  const texts: Record<string, string> = { '/v/Log.md': 'old', '/v/Diary.md.yorv-lock': 'secret' }
  const rewriteNote = async (path: string, edit: NoteEdit) => {
    if (!(path in texts)) throw new Error('The note is missing.')
    texts[path] = edit(texts[path]!)!
  }
  const { appendTimestamped, mirrored } = facade({ rewriteNote })
  expect(await appendTimestamped('/v/Gone.md', 'one')).toEqual({ success: false, error: 'The note is missing.' })
  expect(await appendTimestamped('/v/Log.md', ' \n')).toEqual({ success: false, error: 'Content is empty' })
  await appendTimestamped('/v/Log.md', 'two')
  await appendTimestamped('/v/Diary.md.yorv-lock', 'three')
  expect(texts['/v/Log.md']).toMatch(/^old\n\n---\n\nCaptured \d{4}-\d\d-\d\d \d\d:\d\d:\ntwo$/)
  expect(mirrored).toEqual(['two'])
})

test('the last five targets are remembered, unless the user wants none remembered', () => {
  const { rememberRecentTarget, loadRecentTargets, stored } = facade({})
  for (const path of ['a', 'b', 'c', 'd', 'e', 'b', 'f']) rememberRecentTarget(path)
  expect(loadRecentTargets()).toEqual(['f', 'b', 'e', 'd', 'c'])
  for (const key of stored.keys()) stored.set(key, '{broken')
  expect(loadRecentTargets()).toEqual([])
  const forgetful = facade({}, { remembers: false })
  forgetful.rememberRecentTarget('a')
  expect([forgetful.stored.size, forgetful.loadRecentTargets()]).toEqual([0, []])
})
