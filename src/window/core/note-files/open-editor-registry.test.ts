import { expect, test } from 'vitest'
import { createOpenEditorRegistry } from './open-editor-registry.ts'

function openEditors(...paths: string[]) {
  const registry = createOpenEditorRegistry()
  const log: string[] = []
  const broken = new Set<string>()
  const editors = paths.map((start) => {
    const editor = { path: start }
    registry.register({
      path: () => editor.path,
      pause: (isPaused) => void log.push(`${isPaused ? 'pause' : 'resume'} ${editor.path}`),
      flush: async (accepts) => {
        if (!accepts(editor.path)) return
        if (broken.has(editor.path)) throw new Error('disk full')
        log.push(`save ${editor.path}`)
      },
      rename(oldPath, newPath) {
        if (editor.path.startsWith(`${oldPath}/`)) editor.path = newPath + editor.path.slice(oldPath.length)
      },
    })
    return editor
  })
  return { registry, log, broken, editors }
}

test('a renamed folder keeps its editors paused until all is done, and the next operation waits', async () => {
  const { registry, log } = openEditors('/v/A/one.md', '/v/A B/two.md')
  const rename = registry.run(async () => {
    log.push('rename')
    registry.rename([{ from: '/v/A', to: '/v/Z' }])
    await new Promise((resolve) => setTimeout(resolve, 5))
    log.push(`paused ${registry.isPaused('/v/Z/one.md')} ${registry.isPaused('/v/A B/two.md')}`)
    return 'done'
  }, '/v/A')
  const next = registry.run(async () => void log.push('next'), ['/v/A B/two.md'])
  expect(await rename).toBe('done')
  await next
  expect(log).toEqual([
    'pause /v/A/one.md',
    'save /v/A/one.md',
    'rename',
    'paused true false',
    'resume /v/Z/one.md',
    'pause /v/A B/two.md',
    'save /v/A B/two.md',
    'next',
    'resume /v/A B/two.md',
  ])
})

test('nothing happens to a note whose text cannot be saved', async () => {
  const { registry, log, broken } = openEditors('/v/a.md', '/v/b.md')
  broken.add('/v/a.md')
  await expect(registry.run(async () => void log.push('delete'))).rejects.toThrow('editor-save-required-before-sync')
  expect(log).toEqual(['pause /v/a.md', 'pause /v/b.md', 'save /v/b.md', 'resume /v/a.md', 'resume /v/b.md'])
  await registry.run(
    async () => void log.push('other'),
    (path) => path === '/v/b.md',
  )
  expect(log.at(-2)).toBe('other')
})
