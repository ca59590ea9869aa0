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
      lock: (locked) => void log.push(`${locked ? 'lock' : 'unlock'} ${editor.path}`),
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

test('a renamed folder keeps its editors locked until all is done, and the next operation waits', async () => {
  const { registry, log } = openEditors('/v/A/one.md', '/v/A B/two.md')
  const rename = registry.run(async () => {
    log.push('rename')
    registry.rename([{ from: '/v/A', to: '/v/Z' }])
    await new Promise((resolve) => setTimeout(resolve, 5))
    log.push(`locked ${registry.isLocked('/v/Z/one.md')} ${registry.isLocked('/v/A B/two.md')}`)
    return 'done'
  }, '/v/A')
  const next = registry.run(async () => void log.push('next'), ['/v/A B/two.md'])
  expect(await rename).toBe('done')
  await next
  expect(log).toEqual([
    'lock /v/A/one.md',
    'save /v/A/one.md',
    'rename',
    'locked true false',
    'unlock /v/Z/one.md',
    'lock /v/A B/two.md',
    'save /v/A B/two.md',
    'next',
    'unlock /v/A B/two.md',
  ])
})

test('nothing happens to a note whose text cannot be saved', async () => {
  const { registry, log, broken } = openEditors('/v/a.md', '/v/b.md')
  broken.add('/v/a.md')
  await expect(registry.run(async () => void log.push('delete'))).rejects.toThrow('editor-save-required-before-sync')
  expect(log).toEqual(['lock /v/a.md', 'lock /v/b.md', 'save /v/b.md', 'unlock /v/a.md', 'unlock /v/b.md'])
  await registry.run(
    async () => void log.push('other'),
    (path) => path === '/v/b.md',
  )
  expect(log.at(-2)).toBe('other')
})
