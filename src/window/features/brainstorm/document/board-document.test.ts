import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { brainstormBoardFile } from '#core/brainstorm/index.ts'
import type { BrainstormBoard, BrainstormNode } from '#shared/brainstorm/index.ts'
import { createFakeBridge, type FakeBridge } from '#core/testing/fake-bridge.ts'
import { createFakeSessionPorts } from '#core/testing/fake-session-ports.ts'
import { BoardDocument } from './board-document.ts'

const path = '/v/Mind.brain'
let fake: FakeBridge
let session: ReturnType<typeof createFakeSessionPorts>

const fileOf = (...texts: string[]) =>
  JSON.stringify(brainstormBoardFile.createEmpty(texts.map((text) => ({ type: 'text', text }))))
const texts = (board: BrainstormBoard) => board.nodes.map(({ text }) => text).join(' ')
const stored = (from = path) => texts(JSON.parse(fake.files.get(from)!) as BrainstormBoard)
const withCard = (text: string) => (board: BrainstormBoard) => ({
  ...board,
  nodes: [...board.nodes, ...brainstormBoardFile.createEmpty([{ type: 'text', text }]).nodes],
})
const change = (index: number, changes: Partial<BrainstormNode>) => (board: BrainstormBoard) => ({
  ...board,
  nodes: board.nodes.map((node, at) => (at === index ? { ...node, ...changes } : node)),
})

async function open(file?: string) {
  if (file !== undefined) {
    fake = createFakeBridge({ vaultPath: '/v', notes: { 'Mind.brain': file } })
    session = createFakeSessionPorts(fake)
  }
  const document = new BoardDocument(path, session.ports, () => '/v')
  await document.ready
  return document
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
})
afterEach(() => void vi.useRealTimers())

test('looking at a board writes nothing, and a change is saved soon', async () => {
  const file = fileOf('a')
  const document = await open(file)
  await vi.advanceTimersByTimeAsync(20_000)
  expect([fake.files.get(path), document.saveState]).toEqual([file, 'saved'])
  document.update(withCard('b'))
  await vi.advanceTimersByTimeAsync(699)
  expect([stored(), document.saveState]).toEqual(['a', 'saving'])
  await vi.advanceTimersByTimeAsync(1)
  expect([stored(), document.saveState, session.told]).toEqual(['a b', 'saved', ['unsaved', 'saved']])
})

test('cards that others add meanwhile stay, and show', async () => {
  const document = await open(fileOf('a'))
  const other = await open()
  document.update(withCard('mine'))
  document.update(change(0, { x: 7 }))
  other.update(withCard('theirs'))
  await other.save()
  await document.save()
  expect([stored(), texts(document.board), document.board.nodes[0]!.x]).toEqual(['a mine theirs', 'a mine theirs', 7])
  await other.fileChanged()
  expect([texts(other.board), other.unsaved]).toEqual(['a theirs mine', false])
})

test('a deleted board is written again for a new card, but not for another view', async () => {
  const document = await open(fileOf('a'))
  fake.files.delete(path)
  document.update((board) => ({ ...board, viewport: { x: 7, y: 0, zoom: 1 } }))
  expect([await document.save(), fake.files.size, document.saveState]).toEqual([true, 0, 'saved'])
  document.update(withCard('b'))
  expect([await document.save(), stored()]).toEqual([true, 'a b'])
})

test('a file without a board is never written, and shows once it is repaired', async () => {
  const document = await open('{"nodes": [')
  expect(document.readError).toContain('JSON')
  document.update(withCard('kept'))
  await vi.advanceTimersByTimeAsync(20_000)
  expect([await document.save('registry'), fake.files.get(path), session.told]).toEqual([true, '{"nodes": [', []])
  fake.files.set(path, fileOf('a'))
  await document.fileChanged()
  await vi.advanceTimersByTimeAsync(1000)
  expect([document.readError, stored()]).toEqual([null, 'kept a'])
})

test('a board that could not be saved says so, and comes back at the next start', async () => {
  const document = await open(fileOf('a'))
  session.fault = new Error('disk full')
  document.update(withCard('b'))
  await document.save()
  expect(document.saveState).toBe('error')
  session.fault = null
  const next = await open()
  await next.save()
  expect(stored()).toBe('a b')
  await vi.advanceTimersByTimeAsync(10_000)
  expect([stored(), document.saveState]).toEqual(['a b', 'saved'])
})

test('what is taken back leaves alone what others have changed since', async () => {
  const document = await open(fileOf('a', 'b', 'c'))
  const other = await open()
  const without = (text: string) => (board: BrainstormBoard) => ({
    ...board,
    nodes: board.nodes.filter((node) => node.text !== text),
  })
  const places = () => document.board.nodes.map(({ text, x, y }) => `${text} ${x} ${y}`)
  const [a, , c] = places()
  const drag = {}
  for (const x of [1, 2, 3]) document.update(change(0, { x }), drag)
  document.update(change(1, { x: 4 }))
  document.update(without('c'))
  await document.save()
  await other.fileChanged()
  other.update(without('b'))
  other.update(change(0, { y: 9 }))
  other.update(withCard('theirs'))
  await other.save()
  await document.fileChanged()
  const theirs = places().at(-1)!
  expect(places()).toEqual(['a 3 9', theirs])
  document.undo()
  expect(places()).toEqual(['a 3 9', c, theirs])
  document.undo()
  expect(places()).toEqual([a!.replace(/\d+$/, '9'), c, theirs])
  expect(document.undo()).toEqual([])
  for (let steps = 0; steps < 3; steps++) document.redo()
  expect(places()).toEqual(['a 3 9', theirs])
})

test('a note’s card that comes back names the note where it is by now', async () => {
  const cards = [{ type: 'note' as const, ref: { vaultPath: '/Old/Oak.md' } }]
  const document = await open(JSON.stringify(brainstormBoardFile.createEmpty(cards)))
  document.update((board) => ({ ...board, nodes: [] }))
  document.fileMoved('/v/Old', '/v/New')
  document.undo()
  expect(document.board.nodes[0]!.ref).toEqual({ vaultPath: '/New/Oak.md' })
})
