import { beforeEach, expect, test, vi } from 'vitest'
import { type Observation, type ObservationPorts, VaultObservationQueue } from './observation-queue.ts'

let present: Set<string>
let applied: Observation<string>[]
let errors: string[]
let ports: ObservationPorts<string>
const message = (error: unknown) => (error as Error).message

beforeEach(() => {
  present = new Set(['here'])
  applied = []
  errors = []
  ports = {
    withReadAccess: (work) => work(),
    verifyRoot: async () => {},
    read: (path) => {
      if (path === 'unreadable') throw new Error('unreadable')
      return present.has(path) ? path : null
    },
    apply: (observations) => void applied.push(...observations),
    onError: (error) => errors.push(message(error)),
  }
})

test('several hints for one path make one observation', async () => {
  const queue = new VaultObservationQueue(ports)
  queue.enqueue('here', 'add')
  queue.enqueue('gone', 'change')
  queue.enqueue('unreadable', 'change')
  queue.enqueue('here', 'change')
  queue.enqueue('gone', 'remove')
  await queue.flush()
  expect(applied).toEqual([
    { path: 'here', hint: 'add', value: 'here' },
    { path: 'gone', hint: 'remove', value: null },
  ])
  expect([errors, queue.active]).toEqual([['unreadable'], true])
})

test('what comes during a drain is seen by it', async () => {
  const queue = new VaultObservationQueue({
    ...ports,
    apply(observations) {
      if (applied.length === 0) queue.enqueue('here', 'change')
      applied.push(...observations)
    },
  })
  queue.enqueue('gone', 'remove')
  await queue.flush()
  expect(applied.map(({ path }) => path)).toEqual(['gone', 'here'])
  queue.close()
})

test('nothing seen counts once the vault was taken away meanwhile', async () => {
  const verifyRoot = vi.fn(async () => {
    if (verifyRoot.mock.calls.length === 2) throw new Error('changed')
  })
  const queue = new VaultObservationQueue({ ...ports, verifyRoot })
  queue.enqueue('gone', 'remove')
  await queue.flush()
  queue.enqueue('here', 'add')
  await queue.flush()
  expect([applied, errors, queue.active]).toEqual([[], ['changed'], false])
})

test('one path too many closes it, with one report', () => {
  const queue = new VaultObservationQueue(ports, 100, 2)
  for (const path of ['a', 'b', 'a', 'c', 'd']) queue.enqueue(path, 'add')
  expect([errors, queue.active]).toEqual([['vault_observation_backlog_limit'], false])
})
