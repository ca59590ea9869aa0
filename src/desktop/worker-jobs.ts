import { parentPort, Worker } from 'node:worker_threads'
import { setTimeout as delay } from 'node:timers/promises'
import { processFile } from './process-file.ts'
import { describeError, type ErrorDescription, restoreError } from '#shared/channels/codec.ts'

/** Functions that run in a worker; their arguments and results are copied. The last argument may be a function that hears news. */
// oxlint-disable-next-line typescript/no-explicit-any
type Jobs = Record<string, (...args: any[]) => unknown>

interface Request {
  id: number
  job: string
  args: unknown[]
  isHeard: boolean
}

type Answer = { id: number; value: unknown } | { id: number; error: ErrorDescription } | { id: number; news: unknown }

type Calls<Given extends Jobs> = {
  [Name in keyof Given]: (...args: Parameters<Given[Name]>) => Promise<Awaited<ReturnType<Given[Name]>>>
}

interface Pending {
  resolve(value: never): void
  reject(error: Error): void
  hear?(news: unknown): void
}

/** How long a caller of `close` waits for a job that can't be interrupted. */
const LONGEST_END = 3000
/** Workers that were told to end but have not ended yet. */
const ending = new Set<Worker>()

/**
 * Nothing interrupts a query of SQLite, and an ordinary exit waits for every worker: one that is still busy would keep
 * the process for minutes, and every later start waiting for it.
 */
export function exitProcess(): never {
  if (ending.size) process.kill(process.pid, 'SIGKILL')
  process.exit()
}

/** The worker's side. */
export function serveJobs(jobs: Jobs): void {
  async function serve({ id, job, args, isHeard }: Request): Promise<void> {
    if (isHeard) args.push((news: unknown) => parentPort?.postMessage({ id, news } satisfies Answer))
    let answer: Answer
    try {
      answer = { id, value: await jobs[job]!(...args) }
    } catch (error) {
      answer = { id, error: describeError(error) }
    }
    parentPort?.postMessage(answer)
  }
  // An answer that can't be copied ends the worker, which fails all its calls.
  parentPort?.on('message', (request: Request) => void serve(request))
}

/** Calls the jobs of a worker, which starts with the first call and again after it has failed. */
export function callJobs<Given extends Jobs>(
  process: string,
  workerData: unknown,
  names: (keyof Given & string)[],
): Calls<Given> & { prepare(): void; close(): Promise<void> } {
  const pending = new Map<number, Pending>()
  let worker: Worker | null = null
  let lastId = 0

  function start(): Worker {
    const started = new Worker(processFile(process), { workerData })
    const end = (error: Error) => {
      if (worker !== started) return
      worker = null
      for (const { reject } of pending.values()) reject(error)
      pending.clear()
    }
    started.on('message', (answer: Answer) => {
      const request = pending.get(answer.id)
      if ('news' in answer) return request?.hear?.(answer.news)
      pending.delete(answer.id)
      if ('error' in answer) request?.reject(restoreError(answer.error))
      else request?.resolve(answer.value as never)
    })
    started.on('error', end)
    started.on('exit', () => end(new Error(`The worker ${process} has ended`)))
    started.unref()
    return started
  }

  const call =
    (job: string) =>
    (...args: unknown[]) =>
      new Promise<never>((resolve, reject) => {
        worker ??= start()
        const id = ++lastId
        const hear = typeof args.at(-1) === 'function' ? (args.pop() as Pending['hear']) : undefined
        pending.set(id, { resolve, reject, hear })
        worker.postMessage({ id, job, args, isHeard: hear !== undefined } satisfies Request)
      })
  return {
    ...(Object.fromEntries(names.map((name) => [name, call(name)])) as unknown as Calls<Given>),
    prepare() {
      worker ??= start()
    },
    async close() {
      const closed = worker
      if (!closed) return
      ending.add(closed)
      const ended = closed.terminate().finally(() => ending.delete(closed))
      const isLate = new AbortController()
      await Promise.race([ended, delay(LONGEST_END, undefined, { signal: isLate.signal }).catch(() => {})])
      isLate.abort()
    },
  }
}
