import { expect, test } from 'vitest'
import { isFeatureNew, withDiscovered } from './feature-pulse.ts'

test('a feature is new until it was tried in its version', () => {
  const current = '2.0.0-beta'
  const old = { version: '1.9.0', features: ['ask-brain'] }
  const tried = withDiscovered(old, 'ask-brain', current)
  expect(tried).toEqual({ version: current, features: ['ask-brain'] })
  const isNew = (id: string, version = current) => [old, tried].map((record) => isFeatureNew(id, version, () => record))
  expect([isNew('ask-brain'), isNew('templates'), isNew('ask-brain', '4.6.2-beta')]).toEqual([
    [true, false],
    [true, true],
    [false, false],
  ])
})
