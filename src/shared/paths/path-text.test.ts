import { expect, test } from 'vitest'
import { isAtOrBelow, isBelow, pathAfterMove, pathAfterMoves, pathBelow, withoutClosingSlashes } from './path-text.ts'

test.each([
  ['/a/b', '/a/b', 'at', null],
  ['/a/b', '/a/b/', 'at', null],
  ['/a/b/', '/a/b', 'at', null],
  ['/a/b/c/d.md', '/a/b', 'below', 'c/d.md'],
  ['/a/b/c/d.md', '/a/b/', 'below', 'c/d.md'],
  ['/a/bc', '/a/b', 'elsewhere', null],
  ['/a/bc', '/a/b/', 'elsewhere', null],
  ['/a', '/a/b', 'elsewhere', null],
  ['/x/b/c', '/a/b', 'elsewhere', null],
  ['/', '/', 'at', null],
  ['/a.md', '/', 'below', 'a.md'],
  ['c:/a', 'c:', 'below', 'a'],
])('%s, seen from the folder %s, is %s', (path, folder, place, rest) => {
  expect(isAtOrBelow(path, folder)).toBe(place !== 'elsewhere')
  expect(isBelow(path, folder)).toBe(place === 'below')
  expect(pathBelow(path, folder)).toBe(rest)
})

test.each([
  ['/v/Old', '/v/Old', '/v/New', '/v/New'],
  ['/v/Old/a/b.md', '/v/Old', '/v/In/New', '/v/In/New/a/b.md'],
  ['/v/Older.md', '/v/Old', '/v/New', '/v/Older.md'],
  ['/v/a.md', '/v/', '/', '/a.md'],
])('%s after %s was moved to %s is %s', (path, from, to, expected) => {
  expect(pathAfterMove(path, from, to)).toBe(expected)
})

test('after many moves, each path is the same as after one after the other', () => {
  const places = ['/a', '/a/b', '/a/b/c', '/a/bc', '/d', '/d/b/', '/']
  for (let seed = 0; seed < 100; seed++) {
    const pick = (at: number) => places[(seed * 31 + at * at * 7 + at) % places.length]!
    const moves = Array.from({ length: seed % 5 }, (_, at) => ({ from: pick(at), to: pick(at + 9) }))
    const follow = pathAfterMoves(moves)
    for (const path of [...places, '/a/b/c/d.md', '/e.md'])
      expect(follow(path)).toBe(moves.reduce((at, { from, to }) => pathAfterMove(at, from, to), path))
  }
})

test('slashes at the end of a path are taken off, those in a long row of them stay', () => {
  const row = '/'.repeat(200_000)
  const paths = ['/a/b//', 'C:\\a\\', '/', '', '/a b', `${row}a`]
  expect(paths.map(withoutClosingSlashes)).toEqual(['/a/b', 'C:\\a', '', '', '/a b', `${row}a`])
})
