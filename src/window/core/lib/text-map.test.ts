import { expect, test } from 'vitest'
import { TextMap } from './text-map.ts'

test('keys with the same hash stay apart, whichever of them goes', () => {
  // Leading zero characters leave the hash as it is.
  const keys = ['a', '\0a', '\0\0a']
  for (const gone of keys) {
    const map = new TextMap<string>()
    for (const key of keys) map.set(key, 'old')
    for (const key of keys) map.set(key, key)
    expect(map.keys()).toHaveLength(3)
    map.delete(gone)
    map.delete(gone)
    const left = keys.filter((key) => key !== gone)
    expect(keys.map((key) => map.get(key))).toEqual(keys.map((key) => (key === gone ? undefined : key)))
    expect([map.size, map.keys().toSorted()]).toEqual([2, left.sort()])
  }
})
