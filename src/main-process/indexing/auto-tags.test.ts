import { expect, test } from 'vitest'
import { openIndexDatabase } from '../database/index.ts'
import { createAutoTagger } from './auto-tags.ts'
import { computeFinalScores } from './auto-tags/suggestion.ts'
import { suggestFromHeadings } from './auto-tags/text-suggesters.ts'
import { createTagMatcher } from './auto-tags/tag-matcher.ts'
import { createTagSuggestionJobs } from './tag-suggestion-jobs.ts'

/** Creates a tagger for a vault with these notes and their tags. */
function tagger(notes: [text: string, ...tags: string[]][] = [], vocabulary: string[] = []) {
  return createAutoTagger({
    getAllTags: () => vocabulary.map((name) => ({ name })),
    getTagsForNote: (path) => notes[Number(path)]!.slice(1),
    iterateFtsContent: () => notes.map(([content], index) => ({ path: String(index), content })),
  })
}

const brief = (suggestions: { tag: string; source: string; confidence: number }[]) =>
  suggestions.map(({ tag, source, confidence }) => [tag, source, Number(confidence.toFixed(2))])

test('a title, headings and names suggest tags', () => {
  const { suggestTags, runHeuristicTagging } = tagger()
  expect([suggestTags('', '2026-12-27'), suggestTags('', 'Untitled (2)')]).toEqual([[], []])
  expect(brief(suggestTags('', 'The Project Alpha Plan 2024'))).toEqual([
    ['project', 'heading', 0.7],
    ['alpha', 'heading', 0.7],
    ['plan', 'heading', 0.7],
  ])
  expect(brief(computeFinalScores(suggestFromHeadings('# Machine Learning\r\n#### Deeper\n#tag')))).toEqual([
    ['machine', 'heading', 1],
    ['learning', 'heading', 1],
    ['machine-learning', 'heading', 0.91],
  ])
  expect(
    brief(runHeuristicTagging('---\ntitle: The Other\n---\nWe met Alice Smith in Zürich on Monday. Über Émile', '')),
  ).toEqual([
    ['alice-smith', 'entity', 0.7],
    ['zürich', 'entity', 0.6],
    ['émile', 'entity', 0.6],
  ])
})

test('suggestions of one tag strengthen each other, and ten are kept', () => {
  const many = Array.from({ length: 12 }, (_, index) => ({
    tag: `t${index}`,
    source: 'entity' as const,
    confidence: 0.6,
  }))
  const merged = computeFinalScores([
    { tag: 'weak', source: 'tfidf', confidence: 0.3 },
    ...many,
    { tag: 'Both', source: 'propagation', confidence: 0.85 },
    { tag: 'both', source: 'entity', confidence: 0.6 },
  ])
  expect(merged).toHaveLength(10)
  expect(brief(merged.slice(0, 2))).toEqual([
    ['both', 'propagation', 0.96],
    ['t0', 'entity', 0.7],
  ])
})

test('a tag that is an ordinary word is not found in other notes', () => {
  const { runHeuristicTagging } = tagger([], ['if', 'a', 'ux'])
  expect(brief(runHeuristicTagging('see if a draft of the ux is there', ''))).toEqual([['ux', 'propagation', 0.85]])
})

test('tags are found however their parts are joined', () => {
  const tooLong = 'heron'.repeat(20_000)
  const tags = ['machine-learning', 'work/plan', 'ab-c', 'a-bc', 'café', 'c++', 'two words', 'work', tooLong]
  const findIn = createTagMatcher(tags)
  const find = (text: string) => findIn(text.toLowerCase())
  expect([
    find('Machine Learning, machinelearning and work'),
    find('machine  learning or machine, learning'),
    find('the WORK-PLAN'),
    find('a bc'),
    find('workplan networks'),
    find('Cafés? Ein Café. C++ in two words'),
  ]).toEqual([
    ['machine-learning', 'work'],
    [],
    ['work/plan', 'work'],
    ['a-bc'],
    ['work/plan'],
    ['café', 'c++', 'two words'],
  ])
})

test('the vault tells which words are special and which tags go with them', () => {
  const plain = Array.from({ length: 20 }, (): [string] => ['weather report'])
  const garden = Array.from({ length: 6 }, (): [string, string] => ['tulips compost weather', 'garden'])
  const { runHeuristicTagging } = tagger([...plain, ...garden])
  expect(brief(runHeuristicTagging('tulips compost weather', ''))).toEqual([
    ['tulips', 'tfidf', 0.85],
    ['compost', 'tfidf', 0.85],
    ['garden', 'cooccurrence', 0.8],
  ])
})

test('the name that a new note gets suggests no tag', () => {
  const index = openIndexDatabase(':memory:')
  const { suggestTags } = createTagSuggestionJobs(index.getDb())
  const note = { path: '/v/Untitled 2.md', title: 'Untitled 2', modified: 1 }
  const insert = index.getDb().prepare('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)')
  insert.run(note.path, note.title, '# Untitled 2\n\n## Garden')
  const tagsFor = (name: string) => suggestTags([note], name)[0]!.tags.map(({ tag }) => tag)
  expect([tagsFor('Untitled'), tagsFor('New')]).toEqual([['garden'], expect.arrayContaining(['untitled', 'garden'])])
  index.getDb().close()
})
