import { expect, test } from 'vitest'
import { createKeyedQueues, createSerialQueue } from './serial-queue.ts'

/** A job that notes its start and its end, and ends when the test says so. */
function createJobs() {
  const log: string[] = []
  const ends = new Map<string, () => void>()
  const job = (name: string) => async () => {
    log.push(`${name} starts`)
    await new Promise<void>((resolve) => ends.set(name, resolve))
    log.push(`${name} ends`)
    if (name === 'broken') throw new Error('broken')
    return name
  }
  return { log, job, end: (name: string) => ends.get(name)!() }
}

test('jobs run one after another, also after one that failed, and their callers learn how they ended', async () => {
  const { log, job, end } = createJobs()
  const inTurn = createSerialQueue()
  const [broken, next] = [inTurn(job('broken')), inTurn(job('next'))]
  const thrown = inTurn((): string => {
    throw new Error('at once')
  })
  await Promise.resolve()
  expect(log).toEqual(['broken starts'])
  end('broken')
  await expect(broken).rejects.toThrow('broken')
  await expect.poll(() => log).toEqual(['broken starts', 'broken ends', 'next starts'])
  end('next')
  expect(await next).toBe('next')
  await expect(thrown).rejects.toThrow('at once')
  expect(await inTurn(() => 'a value')).toBe('a value')
})

test('only jobs of the same key wait for each other, and a queue ends with its last job', async () => {
  const { log, job, end } = createJobs()
  const queues = createKeyedQueues()
  const jobs = [queues.run('a', job('broken')), queues.run('b', job('other')), queues.run('a', job('next'))]
  await expect.poll(() => log).toEqual(['broken starts', 'other starts'])
  end('broken')
  await expect.poll(() => log).toContain('next starts')
  // The new job joins the queue that the failed one has left.
  const late = queues.run('a', job('late'))
  end('other')
  await jobs[1]
  expect(log).not.toContain('late starts')
  end('next')
  await expect.poll(() => log).toContain('late starts')
  expect(queues.isIdle()).toBe(false)
  end('late')
  expect(await late).toBe('late')
  expect(await Promise.allSettled(jobs)).toMatchObject([{ status: 'rejected' }, { value: 'other' }, { value: 'next' }])
  await expect.poll(queues.isIdle).toBe(true)
})
