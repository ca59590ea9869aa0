import { fork } from 'node:child_process'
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
 * the process for minutes, and every later start waiting for it. So would a call that waits for a silent disk.
 */
export function exitProcess(isDiskSilent = false): never {
  if (ending.size || isDiskSilent) process.kill(process.pid, 'SIGKILL')
  process.exit()
}

/** The side of the worker or process. */
export function serveJobs(jobs: Jobs): void {
  const reply = (answer: Answer) => (parentPort ? parentPort.postMessage(answer) : process.send?.(answer))
  async function serve({ id, job, args, isHeard }: Request): Promise<void> {
    if (isHeard) args.push((news: unknown) => reply({ id, news }))
    let answer: Answer
    try {
      answer = { id, value: await jobs[job]!(...args) }
    } catch (error) {
      answer = { id, error: describeError(error) }
    }
    reply(answer)
  }
  // An answer that can't be copied ends the worker, which fails all its calls.
  const take = (request: unknown) => void serve(request as Request)
  if (parentPort) return void parentPort.on('message', take)
  process.on('message', take)
  // At a logout every process gets these signals, but the program still needs this one, and ends it by itself.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => {})
}

interface Helper {
  send(request: Request): void
  end(): Promise<unknown>
}

interface HelperEvents {
  hear(answer: Answer): void
  /** Also called when it ends without an error. */
  fail(error: Error): void
}

function startWorker(name: string, workerData: unknown, { hear, fail }: HelperEvents): Helper {
  const worker = new Worker(processFile(name), { workerData })
  worker.on('message', hear)
  worker.on('error', fail)
  worker.on('exit', () => fail(new Error(`The worker ${name} has ended`)))
  worker.unref()
  return {
    send: (request) => worker.postMessage(request),
    async end() {
      ending.add(worker)
      const ended = worker.terminate().finally(() => ending.delete(worker))
      const isLate = new AbortController()
      await Promise.race([ended, delay(LONGEST_END, undefined, { signal: isLate.signal }).catch(() => {})])
      isLate.abort()
    },
  }
}

function startProcess(name: string, { hear, fail }: HelperEvents): Helper {
  const child = fork(processFile(name), [], {
    serialization: 'advanced',
    execArgv: [],
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  child.on('message', hear)
  child.on('error', fail)
  child.on('exit', () => fail(new Error(`The process ${name} has ended`)))
  child.unref()
  child.channel?.unref()
  return {
    send: (request) => void child.send(request, (error) => error && fail(error)),
    end: async () => child.kill('SIGKILL'),
  }
}

/**
 * Calls the jobs of a worker, which starts with the first call and again after it has failed. With `isProcess`, a process
 * takes the place of the worker: while a call of its thread hangs, no process can end.
 */
export function callJobs<Given extends Jobs>(
  process: string,
  workerData: unknown,
  names: (keyof Given & string)[],
  isProcess = false,
): Calls<Given> & { prepare(): void; close(): Promise<void> } {
  const pending = new Map<number, Pending>()
  let helper: Helper | null = null
  let lastId = 0

  function start(): Helper {
    const events: HelperEvents = {
      hear(answer) {
        const request = pending.get(answer.id)
        if ('news' in answer) return request?.hear?.(answer.news)
        pending.delete(answer.id)
        if ('error' in answer) request?.reject(restoreError(answer.error))
        else request?.resolve(answer.value as never)
      },
      fail(error) {
        if (helper !== started) return
        helper = null
        for (const { reject } of pending.values()) reject(error)
        pending.clear()
      },
    }
    const started = isProcess ? startProcess(process, events) : startWorker(process, workerData, events)
    return started
  }

  const call =
    (job: string) =>
    (...args: unknown[]) =>
      new Promise<never>((resolve, reject) => {
        helper ??= start()
        const id = ++lastId
        const hear = typeof args.at(-1) === 'function' ? (args.pop() as Pending['hear']) : undefined
        pending.set(id, { resolve, reject, hear })
        helper.send({ id, job, args, isHeard: hear !== undefined })
      })
  return {
    ...(Object.fromEntries(names.map((name) => [name, call(name)])) as unknown as Calls<Given>),
    prepare() {
      helper ??= start()
    },
    close: async () => void (await helper?.end()),
  }
}
