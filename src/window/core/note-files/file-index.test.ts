import { expect, test } from 'vitest'
import { FileIndex, treeLines, type VaultFile } from './file-index.ts'

const file = (path: string, isDirectory = false): VaultFile => ({
  name: path.slice(path.lastIndexOf('/') + 1),
  path,
  isDirectory,
})

const shown = (index: FileIndex, ...expanded: string[]) =>
  treeLines(index, new Set(expanded)).map(({ file, depth }) => '  '.repeat(depth) + file.name)

test('follows files and folders as they come, move and go', () => {
  const index = new FileIndex('/v', [
    file('/v/Week 10.md'),
    file('/v/week 2.md'),
    file('/v/Plans/Garden/Path.md'),
    file('/v/.trash/Old.md'),
    file('/v/data.json'),
    file('/elsewhere/a.md'),
  ])
  expect(shown(index, '/v/Plans', '/v/Plans/Garden')).toEqual([
    'Plans',
    '  Garden',
    '    Path.md',
    'week 2.md',
    'Week 10.md',
  ])
  expect(index.fileCount).toBe(3)

  index.add(file('/v/Week 3.md'))
  index.add(file('/v/Week 3.md'))
  expect(shown(index)).toEqual(['Plans', 'week 2.md', 'Week 3.md', 'Week 10.md'])
  index.remove('/v/Week 3.md')

  index.rename('/v/Plans', '/v/Attic')
  index.add(file('/v/Attic/Anna.md'))
  index.remove('/v/week 2.md')
  expect(shown(index, '/v/Attic', '/v/Attic/Garden')).toEqual([
    'Attic',
    '  Garden',
    '    Path.md',
    '  Anna.md',
    'Week 10.md',
  ])
  expect(index.find('/v/Plans/Garden/Path.md')).toBeUndefined()

  index.remove('/v/Attic')
  expect(shown(index, '/v/Attic')).toEqual(['Week 10.md'])
  expect(index.fileCount).toBe(1)
})

test('links find their files by name or by the end of the path, as long as they are there', () => {
  const paths = ['/v/a/Plan.md', '/v/b/plan.markdown', '/v/b/scan.pdf', '/v/b/read.md.md']
  const index = new FileIndex(
    '/v',
    paths.map((path) => file(path)),
  )
  const found = (...targets: string[]) => targets.map((target) => index.names.find(target)?.path)
  expect(found(' PLAN ', 'b\\plan', 'scan.pdf', 'read.md', 'a/plan.md')).toEqual([...paths, paths[0]])
  expect(found('', 'a', 'lan', 'scan', 'c/plan', 'b/plan.md').filter(Boolean)).toEqual([])
  index.rename('/v/b', '/v/c')
  index.remove('/v/a')
  expect(found('plan', 'b/plan')).toEqual(['/v/c/plan.markdown', '/v/c/plan.markdown'])
  index.remove('/v/c')
  expect(index.names.all()).toEqual([])
})
