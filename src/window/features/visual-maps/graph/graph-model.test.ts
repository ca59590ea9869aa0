import { expect, test } from 'vitest'
import { noteRecordFromScan } from '#core/note-files/index.ts'
import { applyGraphFilters, buildGraphData, type GraphData, type GraphFilters } from './graph-model.ts'

const notesOf = (paths: readonly string[]) =>
  paths.map((path) => {
    const now = new Date()
    return noteRecordFromScan({ path, name: path, created: now, modified: now, isDirectory: false })
  })
const link = (source_path: string, target_name: string, target_path: string | null = null) => ({
  source_path,
  target_path,
  target_name,
})
const tagged = (tag_name: string, ...paths: string[]) => paths.map((note_path) => ({ note_path, tag_name }))
const edgesOf = ({ allEdges, allNodes }: GraphData) =>
  allEdges.map(({ source, target, type }) => [allNodes[source]!.id, allNodes[target]!.id, type])

test('each pair of linked notes is joined once, however the link names its target', async () => {
  const notes = notesOf(['/old/Plan.md', '/a.md', '/b.markdown', '/c.md', '/d.md', '/new/plan.MD', '/x.excalidraw.md'])
  const links = [
    link('/a.md', 'Plan#Dates'),
    link('/a.md', 'PLAN'),
    link('/b.markdown', 'new/Plan.md'),
    link('/c.md', 'anything', '/old/Plan.md'),
    link('/new/plan.MD', 'a^block'),
    link('/d.md', 'D'),
    link('/d.md', 'x.excalidraw'),
    link('/gone.md', 'a'),
  ]
  const data = (await buildGraphData(notes, { links, noteTags: [] }, false))!
  expect(edgesOf(data)).toEqual([
    ['/a.md', '/new/plan.MD', 'wikilink'],
    ['/b.markdown', '/new/plan.MD', 'wikilink'],
    ['/c.md', '/old/Plan.md', 'wikilink'],
  ])
  expect(data.allNodes.map(({ label, linkCount, isOrphan }) => [label, linkCount, isOrphan])).toEqual([
    ['Plan', 1, false],
    ['a', 1, false],
    ['b', 1, false],
    ['c', 1, false],
    ['d', 0, true],
    ['plan', 2, false],
  ])
})

test('a tag joins notes only as long as few have it', async () => {
  const paths = Array.from({ length: 9 }, (_, at) => `/${at}.md`)
  const rows = {
    links: [link('/1.md', '0')],
    noteTags: [...tagged('rare', ...paths.slice(0, 8)), ...tagged('common', ...paths)],
  }
  const data = (await buildGraphData(notesOf(paths), rows, true))!
  expect(data.allEdges).toHaveLength(28)
  expect(edgesOf(data)[0]).toEqual(['/1.md', '/0.md', 'wikilink'])
  expect(data.allNodes.map(({ cluster }) => cluster)).toEqual(paths.map(() => 'common'))
})

test('filters narrow each other, and change no note', async () => {
  const notes = notesOf(['/a.md', '/b.md', '/c.md', '/Ideas.md', '/lone.md'])
  notes[1]!.lifecycle_override = 'idle'
  const links = [link('/a.md', 'b'), link('/b.md', 'c'), link('/c.md', 'Ideas')]
  const data = (await buildGraphData(notes, { links, noteTags: tagged('side-project', '/a.md') }, false))!
  const filters: GraphFilters = {
    bucketFilter: new Set(),
    searchQuery: '',
    focalPath: null,
    focalHops: 1,
    hideOrphans: false,
  }
  const cases: [Partial<GraphFilters>, shown: string, edges: number][] = [
    [{}, 'a b c Ideas lone', 3],
    [{ hideOrphans: true }, 'a b c Ideas', 3],
    [{ searchQuery: ' IDÉ' }, 'a Ideas', 0],
    [{ focalPath: '/a.md' }, 'a b', 1],
    [{ focalPath: '/a.md', focalHops: 2 }, 'a b c', 2],
    [{ focalPath: '/a.md', focalHops: 2, bucketFilter: new Set(['active']) }, 'a c', 0],
    [{ focalPath: '/gone.md' }, '', 0],
  ]
  for (const [changes, shown, edges] of cases) {
    const stats = applyGraphFilters(data, { ...filters, ...changes })
    const visible = data.allNodes.filter(({ visible }) => visible).map(({ label }) => label)
    expect([visible.join(' '), stats]).toEqual([shown, { nodes: visible.length, edges }])
  }
  expect(data.allNodes.map(({ linkCount }) => linkCount)).toEqual([1, 2, 2, 1, 0])
})
