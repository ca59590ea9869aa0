import { expect, test } from 'vitest'
import { moveTargetItems } from './entry-menu.ts'

test('an entry can go to every folder but its own and those inside it', () => {
  const folders = ['/v/b10', '/v/b2', '/v/a', '/v/a/in', '/v/a/in/deep']
  const targets = (path: string) =>
    moveTargetItems({ path, isDirectory: true }, '/v', folders, { onMove: () => {} }).map(({ label }) => label)
  expect(targets('/v/a/in')).toEqual(['Vault Root', 'b2', 'b10'])
  expect(targets('/v/note.md')).toEqual(['a', 'a/in', 'a/in/deep', 'b2', 'b10'])
})
