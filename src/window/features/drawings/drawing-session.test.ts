import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { EMPTY_DRAWING_SCENE } from '#core/drawings/scene.ts'
import type { DrawingElement, ExcalidrawScene } from '#core/drawings/index.ts'
import { createFakeBridge, type FakeBridge } from '#core/testing/fake-bridge.ts'
import type { ShownDrawing } from './drawing-baseline.ts'
import { DrawingSession } from './drawing-session.ts'

const path = '/v/a.excalidraw'
type Shape = DrawingElement & { version: number; x: number; index?: string }
const shape = (id: string, x = 0): Shape => ({ id, type: 'rectangle', version: 1, x })
const sceneOf = (...elements: Shape[]): ExcalidrawScene => ({ ...EMPTY_DRAWING_SCENE, elements })
const fileOf = (scene: object) => JSON.stringify(scene, null, 2)

/** As the whiteboard does, it fills in members, changes elements in place, and keeps deleted ones. */
class FakeWhiteboard {
  drawing: ShownDrawing = { elements: [], appState: {}, files: {} }
  readonly session: DrawingSession
  constructor(session: DrawingSession) {
    this.session = session
    session.viewer = { restore: this.restore, show: this.show, lock: () => {} }
    const { elements, appState, files } = session.drawing
    this.show({ elements: this.restore(elements), appState: { ...appState, gridSize: appState.gridSize ?? 20 }, files })
  }
  restore = (elements: readonly DrawingElement[]) => elements.map((element) => ({ index: 'a', ...element }))
  show = (drawing: ShownDrawing) => {
    this.drawing = drawing
    this.session.changed(drawing)
  }
  change(id: string, change: Partial<Shape>) {
    const element = this.drawing.elements.find((one) => one.id === id) as Shape
    Object.assign(element, change, { version: element.version + 1, versionNonce: Math.random() })
    this.session.changed(this.drawing)
  }
  add = (added: Shape) => this.show({ ...this.drawing, elements: [...this.drawing.elements, added] })
}

let fake: FakeBridge
let copies: Map<string, string>
const told: string[] = []

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  copies = new Map()
  told.length = 0
})
afterEach(() => void vi.useRealTimers())

async function open(given?: string | FakeBridge) {
  fake = typeof given === 'object' ? given : createFakeBridge({ vaultPath: '/v', notes: { 'a.excalidraw': given! } })
  const { bridge } = fake
  const stored = (await bridge.readNoteText(path))!
  const session = new DrawingSession(path, stored, JSON.parse(stored.text) as ExcalidrawScene, {
    read: (from, known) => bridge.readNoteText(from, { known }),
    write: (to, text, options) => bridge.writeNoteText(to, text, options),
    keep: async (from, copy) => void copies.set(from, copy),
    forget: async (from) => void copies.delete(from),
    onUnsaved: (_path, unsaved) => told.push(unsaved ? 'unsaved' : 'saved'),
    onSaved: () => {},
    onFailure: () => told.push('failed'),
    onOtherKept: (copy) => told.push(copy),
  })
  return new FakeWhiteboard(session)
}
const stored = () => JSON.parse(fake.files.get(path)!) as ExcalidrawScene & { mine?: number }
const positions = () => (stored().elements as Shape[]).map(({ id, x }) => `${id}${x}`).join(' ')

test('opening, looking around and emptying write nothing; a change leaves what it does not concern', async () => {
  // Indented in another way, and with members that only the other program knows.
  const file = JSON.stringify({ elements: [shape('a'), shape('b')], appState: { theme: 'dark' }, mine: 1 })
  const board = await open(file)
  board.show({ ...board.drawing })
  board.show({ ...board.drawing, elements: board.drawing.elements.map((one) => ({ ...one, isDeleted: true })) })
  await vi.advanceTimersByTimeAsync(20_000)
  expect([fake.files.get(path), board.session.unsaved]).toEqual([file, false])

  board.show({ ...board.drawing, elements: board.restore([shape('a'), shape('b')]) })
  board.change('b', { x: 5 })
  await vi.advanceTimersByTimeAsync(999)
  expect(fake.files.get(path)).toBe(file)
  await vi.advanceTimersByTimeAsync(1)
  expect(stored()).toMatchObject({ appState: { theme: 'dark' }, mine: 1 })
  expect(stored().elements).toEqual([
    shape('a'),
    { ...shape('b', 5), index: 'a', version: 2, versionNonce: expect.any(Number) },
  ])
})

test('who never pauses is saved after five seconds', async () => {
  const board = await open(fileOf(sceneOf(shape('a'))))
  for (let x = 1; x <= 11; x++) {
    board.change('a', { x })
    await vi.advanceTimersByTimeAsync(500)
  }
  expect(positions()).toBe('a10')
})

test('two windows draw in one file, and neither loses a stroke', async () => {
  const first = await open(fileOf(sceneOf(shape('a'), shape('b'), shape('c'))))
  const second = await open(fake)
  first.change('a', { x: 1 })
  first.add(shape('new', 7))
  first.change('b', { x: 1 })
  second.change('b', { x: 2 })
  second.change('c', { isDeleted: true })
  await first.session.save()
  await second.session.save()
  expect(positions()).toBe('a1 b2 new7')
  await first.session.fileChanged()
  expect((first.drawing.elements as Shape[]).map(({ id, x }) => `${id}${x}`).join(' ')).toBe('a1 b2 new7')
  const file = fake.files.get(path)
  // Neither takes what the other wrote for a change of its own.
  await vi.advanceTimersByTimeAsync(20_000)
  expect([fake.files.get(path), first.session.unsaved, second.session.unsaved]).toEqual([file, false, false])
})

test('what another program draws meanwhile goes into a copy, and a damaged file too', async () => {
  for (const theirs of [fileOf(sceneOf(shape('theirs'))), '{"elements": [']) {
    const board = await open(fileOf(sceneOf(shape('a'))))
    const { writeNoteText } = fake.bridge
    fake.files.set(path, theirs)
    let kept: unknown
    fake.bridge.writeNoteText = async (to, text, given) => {
      const answer = await writeNoteText(to, text, given)
      if ('current' in answer) return { current: { ...answer.current!, isOwn: false } }
      kept = given.keepsOther
      return { ...answer, keptAs: 'copy' }
    }
    board.change('a', { x: 1 })
    await board.session.save()
    expect([positions(), kept, told.splice(0)]).toEqual(['a1', true, ['unsaved', 'copy', 'saved']])
  }
})

test('a drawing that could not be saved is tried again, and comes back at the next start', async () => {
  const board = await open(fileOf(sceneOf(shape('a'), shape('b'))))
  const { writeNoteText } = fake.bridge
  fake.bridge.writeNoteText = () => Promise.reject(new Error('disk full'))
  board.change('a', { x: 1 })
  await vi.advanceTimersByTimeAsync(12_000)
  expect([told, board.session.unsaved]).toEqual([['unsaved', 'failed'], true])

  const { before, drawn } = JSON.parse(copies.get(path)!) as Record<'before' | 'drawn', ExcalidrawScene>
  fake.bridge.writeNoteText = writeNoteText
  fake.files.set(path, fileOf(sceneOf(shape('a'), shape('b', 3))))
  const next = await open(fake)
  next.session.resume(before, drawn)
  await next.session.save()
  expect(positions()).toBe('a1 b3')

  await vi.advanceTimersByTimeAsync(10_000)
  expect([board.session.unsaved, copies.size]).toEqual([false, 0])
})

test('a file on its way takes no strokes to its old place', async () => {
  const board = await open(fileOf(sceneOf(shape('a'))))
  board.change('a', { x: 1 })
  board.session.lock(true)
  expect([await board.session.save(), await board.session.save(true), positions()]).toEqual([false, true, 'a1'])
  board.session.follow('/v/b.excalidraw')
  board.session.lock(false)
  fake.files.set('/v/b.excalidraw', fake.files.get(path)!)
  fake.files.delete(path)
  board.change('a', { x: 2 })
  await vi.advanceTimersByTimeAsync(1000)
  expect([...fake.files.keys()]).toEqual(['/v/b.excalidraw'])
})
