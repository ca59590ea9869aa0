import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeBridge } from '../testing/fake-bridge.ts'
import { mtimeKey, sketchThumbnail } from './sketch-thumbnails.ts'

const exportToSvg = vi.fn()
vi.mock('./whiteboard.ts', () => ({ loadWhiteboard: async () => ({ exportToSvg }) }))

const boat = '/v/Boat.excalidraw'
const classes = new Set<string>()

beforeEach(() => {
  const drawing = JSON.stringify({ elements: [{ id: 'a', type: 'rectangle' }] })
  const notes = { 'Boat.excalidraw': drawing, 'Empty.excalidraw': '{}', 'Secret.excalidraw.yorv-lock': drawing }
  const { bridge } = createFakeBridge({ vaultPath: '/v', notes })
  vi.stubGlobal('window', { appBridge: bridge })
  vi.stubGlobal('document', { documentElement: { classList: { contains: (name: string) => classes.has(name) } } })
  exportToSvg.mockReset().mockResolvedValue({ outerHTML: '<svg/>', querySelectorAll: () => [] })
})

test('a picture is drawn once for each version and theme; the oldest of 24 makes room', async () => {
  const [first, same] = [sketchThumbnail(boat, '1'), sketchThumbnail(boat, '1')]
  expect([await first, first === same, exportToSvg.mock.calls.length]).toEqual([
    { kind: 'svg', svg: '<svg/>' },
    true,
    1,
  ])
  classes.add('theme-light')
  await sketchThumbnail(boat, '1')
  expect(exportToSvg.mock.calls.map(([{ appState }]) => appState.exportWithDarkMode)).toEqual([true, false])
  classes.clear()
  for (let version = 2; version <= 24; version++) await sketchThumbnail(boat, String(version))
  expect(sketchThumbnail(boat, '1')).not.toBe(first)
  expect(sketchThumbnail(boat)).not.toBe(sketchThumbnail(boat))
})

test('what failed is tried again, and nothing is drawn of empty or protected files', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  exportToSvg.mockRejectedValueOnce(new Error('no canvas'))
  await expect(sketchThumbnail(boat, 'new')).rejects.toThrow('Failed to render SVG')
  expect(String(logged.mock.calls[0])).toContain('no canvas')
  expect(await sketchThumbnail(boat, 'new')).toEqual({ kind: 'svg', svg: '<svg/>' })
  for (const path of ['/v/Empty.excalidraw', '/v/Secret.excalidraw.yorv-lock'])
    expect(await sketchThumbnail(path, '1')).toEqual({ kind: 'empty' })
})

test.each([
  [new Date(5), '5'],
  ['1970-01-01T00:00:01Z', '1000'],
  ['soon', undefined],
  [null, undefined],
])('version %s', (modified, key) => expect(mtimeKey(modified)).toBe(key))
