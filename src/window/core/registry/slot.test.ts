import { expect, test } from 'vitest'
import { createSlot } from './slot.ts'

test("entries stand in the slot's order, whichever feature came first", () => {
  const slot = createSlot<{ id: string }>(['first', 'second', 'third'])
  for (const id of ['unknown', 'third', 'other', 'first']) slot.add({ id })
  expect(slot.entries.map(({ id }) => id)).toEqual(['first', 'third', 'unknown', 'other'])
  expect(slot.find('second')).toBeUndefined()
})
