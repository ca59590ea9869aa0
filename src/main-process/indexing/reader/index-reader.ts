import { Worker } from 'node:worker_threads'
import { processFile } from '#desktop/process-file.ts'
import type { ReaderJobs } from './reader-jobs.ts'

export interface ReaderRequest {
  id: number
  job: keyof ReaderJobs
  args: unknown[]
}

export type ReaderAnswer = { id: number; value: unknown } | { id: number; error: string }

export type IndexReader = {
  [Name in keyof ReaderJobs]: (...args: Parameters<ReaderJobs[Name]>) => Promise<ReturnType<ReaderJobs[Name]>>
} & { close(): void }

interface Pending {
  resolve(value: unknown): void
  reject(error: Error): void
}

/** Reads the index on a connection and thread of its own: a search for one letter would hold up everybody else. */
export function createIndexReader(databaseFile: string): IndexReader {
  const pending = new Map<number, Pending>()
  let worker: Worker | null = null
  let lastId = 0

  function start(): Worker {
    const started = new Worker(processFile('index-reader'), { workerData: databaseFile })
    const end = (error: Error) => {
      if (worker !== started) return
      worker = null
      for (const { reject } of pending.values()) reject(error)
      pending.clear()
    }
    started.on('message', (answer: ReaderAnswer) => {
      const request = pending.get(answer.id)
      pending.delete(answer.id)
      if ('error' in answer) request?.reject(new Error(answer.error))
      else request?.resolve(answer.value)
    })
    started.on('error', end)
    started.on('exit', () => end(new Error('The index reader has ended')))
    started.unref()
    return started
  }

  const run = (job: keyof ReaderJobs) =>
    (...args: unknown[]) =>
      new Promise<never>((resolve, reject) => {
        worker ??= start()
        const id = ++lastId
        pending.set(id, { resolve: resolve as (value: unknown) => void, reject })
        worker.postMessage({ id, job, args } satisfies ReaderRequest)
      })

  return {
    query: run('query'),
    searchContent: run('searchContent'),
    findSimilar: run('findSimilar'),
    close: () => void worker?.terminate(),
  }
}
