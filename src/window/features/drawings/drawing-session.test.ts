import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { EMPTY_DRAWING_SCENE } from '#core/drawings/scene.ts'
import type { DrawingElement, ExcalidrawScene } from '#core/drawings/index.ts'
import { createFakeBridge, type FakeBridge } from '#core/testing/fake-bridge.ts'
import { createFakeSessionPorts } from '#core/testing/fake-session-ports.ts'
import type { ShownDrawing } from './drawing-baseline.ts'
import { DrawingSession } from './drawing-session.ts'

const path = '/v/a.excalidraw'
type Shape = DrawingElement & { version: number; x: number; index?: string }
const shape = (id: string, x = 0): Shape => ({ id, type: 'rectangle', version: 1, x })
const sceneOf = (...elements: Shape[]): ExcalidrawScene => ({ ...EMPTY_DRAWING_SCENE, elements })
const fileOf = (scene: object) => JSON.stringify(scene, null, 2)

/** Behaves like the whiteboard: adds missing fields, leaves out what it can't show, and keeps deleted elements. */
class FakeWhiteboard {
  drawing: ShownDrawing = { elements: [], appState: {}, files: {} }
  readonly session: DrawingSession
  constructor(session: DrawingSession) {
    this.session = session
    session.viewer = { restore: this.restore, show: this.show }
    const { elements, appState, files } = session.drawing
    this.show({ elements: this.restore(elements), appState: { ...appState, gridSize: appState.gridSize ?? 20 }, files })
  }
  restore = (elements: readonly DrawingElement[]) =>
    elements.filter(({ type }) => type === 'rectangle').map((element) => ({ index: 'a', ...element }))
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
let ports: ReturnType<typeof createFakeSessionPorts>

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
})
afterEach(() => void vi.useRealTimers())

/** A second one opens the same file when no other is given. */
async function open(file?: string) {
  if (file !== undefined) {
    fake = createFakeBridge({ vaultPath: '/v', notes: { 'a.excalidraw': file } })
    ports = createFakeSessionPorts(fake)
  }
  const session = new DrawingSession(path, ports.ports)
  await session.loaded
  return new FakeWhiteboard(session)
}
const stored = () => JSON.parse(fake.files.get(path)!) as ExcalidrawScene & { mine?: number }
const positions = () => (stored().elements as Shape[]).map(({ id, x }) => `${id}${x}`).join(' ')

test('opening and looking around write nothing; a change leaves what it does not concern', async () => {
  // Indented in another way, and with members that only the other program knows.
  const file = JSON.stringify({ elements: [shape('a'), shape('b')], appState: { theme: 'dark' }, mine: 1 })
  const board = await open(file)
  board.show({ ...board.drawing })
  await vi.advanceTimersByTimeAsync(20_000)
  expect([fake.files.get(path), board.session.unsaved]).toEqual([file, false])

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

test('what the user deletes is gone, also the last shape; what the whiteboard has never shown stays', async () => {
  const picture = { ...shape('new', 9), type: 'from a later version', fileId: 'f' }
  const scene = sceneOf(shape('a'), picture, shape('b'))
  const board = await open(fileOf({ ...scene, files: { f: {} } }))
  board.change('a', { isDeleted: true })
  await board.session.save()
  expect(positions()).toBe('new9 b0')
  board.change('b', { isDeleted: true })
  expect(board.session.unsaved).toBe(true)
  await board.session.save()
  expect([positions(), stored().files]).toEqual(['new9', { f: {} }])

  const last = await open(fileOf(sceneOf(shape('a'))))
  last.change('a', { isDeleted: true })
  await last.session.save()
  expect(positions()).toBe('')
})

test('two windows draw in one file, and neither loses a stroke', async () => {
  const first = await open(fileOf(sceneOf(shape('a'), shape('b'), shape('c'))))
  const second = await open()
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
  // Neither session takes the other's text for a change by its own user.
  await vi.advanceTimersByTimeAsync(20_000)
  expect([fake.files.get(path), first.session.unsaved, second.session.unsaved]).toEqual([file, false, false])
})

test('what another program draws meanwhile goes into a copy, unless it left the drawing as it was', async () => {
  const file = fileOf(sceneOf(shape('a')))
  const board = await open(file)
  ports.writeForeign(path, `${file}\n`)
  board.change('a', { x: 1 })
  await board.session.save()
  expect([positions(), fake.files.size]).toEqual(['a1', 1])
  const theirs = fileOf(sceneOf(shape('theirs')))
  ports.writeForeign(path, theirs)
  board.change('a', { x: 2 })
  await board.session.save()
  expect([positions(), fake.files.get(`${path} (other)`)]).toEqual(['a2', theirs])
})

test('a drawing that could not be saved comes back at the next start', async () => {
  const board = await open(fileOf(sceneOf(shape('a'), shape('b'), shape('c'), shape('d'))))
  ports.fault = new Error('disk full')
  board.change('a', { x: 1 })
  board.change('c', { x: 1 })
  board.change('d', { isDeleted: true })
  await board.session.save()
  ports.fault = null
  // Some programs only mark what was deleted.
  fake.files.set(path, fileOf(sceneOf(shape('a'), shape('b', 3), { ...shape('c'), isDeleted: true }, shape('d'))))
  const next = await open()
  await next.session.save()
  expect(positions()).toBe('a1 b3 c1')
})
