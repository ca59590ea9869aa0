import { fork, type ChildProcess } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { processFile } from '#desktop/process-file.ts'
import { errorText } from '#shared/result.ts'
import { SENTENCE_MODEL } from './model-files.ts'

export interface EmbeddingRequest {
  id: number
  type: 'initialize' | 'embed'
  text?: string
  /** Whether many texts follow; absent where the user waits for the answer. */
  isOneOfMany?: boolean
}

/** Sent without being asked, and again and again while it lasts. */
export type EmbeddingNews = 'downloading'

export interface EmbeddingAnswer {
  id: number
  ok: boolean
  value?: unknown
  /** Why it failed. */
  error?: string
}

const VECTOR_LENGTH = 384
const MOST_REQUESTS = 16
const LONGEST_ANSWER_MS = 180_000

interface Pending {
  resolve(value: unknown): void
  reject(error: Error): void
  timer: NodeJS.Timeout
}

export type EmbeddingProcess = Pick<ChildProcess, 'on' | 'send' | 'kill'>

/** Starts the program that runs the model; it looks for the model's files in the given folder. */
export const forkEmbeddingProcess =
  (modelsFolder: string, model = SENTENCE_MODEL) =>
  (): EmbeddingProcess => {
    mkdirSync(modelsFolder, { recursive: true })
    return fork(processFile('embedding'), [], {
      // Vectors arrive as they are, not as texts of numbers.
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      env: {
        ...process.env,
        YORV_EMBEDDING_CONFIG: JSON.stringify({ cacheDir: modelsFolder, ...model }),
      },
    })
  }

export type EmbeddingClient = ReturnType<typeof createEmbeddingClient>

/** Turns texts into vectors in a process of its own, which is started when needed and replaced when it fails. */
export function createEmbeddingClient(start: () => EmbeddingProcess) {
  const pending = new Map<number, Pending>()
  let current: EmbeddingProcess | null = null
  let ready = false
  /** Whether the process ended after it had worked, and was not started again. */
  let isLost = false
  let starting: Promise<void> | null = null
  let lastId = 0
  let isDownloading = false
  /** Why the model doesn't work, or empty. */
  let failure = ''

  function stop(reason: string): void {
    const ended = current
    current = null
    if (ready) {
      isLost = true
      failure = reason
    }
    ready = false
    isDownloading = false
    starting = null
    for (const { reject, timer } of pending.values()) {
      clearTimeout(timer)
      reject(new Error(reason))
    }
    pending.clear()
    ended?.kill()
  }

  function getProcess(): EmbeddingProcess {
    if (current) return current
    const started = start()
    current = started
    const whileCurrent =
      <Args extends unknown[]>(listener: (...args: Args) => void) =>
      (...args: Args) => {
        if (current === started) listener(...args)
      }
    started.on(
      'message',
      whileCurrent((message: unknown) => {
        if (message === ('downloading' satisfies EmbeddingNews)) {
          isDownloading = true
          failure = ''
          // On a slow line it takes longer than any answer.
          for (const { timer } of pending.values()) timer.refresh()
          return
        }
        const { id, ok, value, error } = (message ?? {}) as Partial<EmbeddingAnswer>
        const request = pending.get(id!)
        if (!request) return
        pending.delete(id!)
        clearTimeout(request.timer)
        if (ok === true) request.resolve(value)
        else {
          const reason = error ? `: ${error}` : ''
          request.reject(new Error(`Embedding process could not complete the request${reason}`, { cause: error }))
        }
      }),
    )
    started.on(
      'exit',
      whileCurrent(() => stop('Embedding process exited')),
    )
    started.on(
      'error',
      whileCurrent(() => stop('Embedding process failed')),
    )
    return started
  }

  function send(target: EmbeddingProcess, request: Omit<EmbeddingRequest, 'id'>): Promise<unknown> {
    if (target !== current) return Promise.reject(new Error('Embedding process replaced'))
    if (pending.size >= MOST_REQUESTS) return Promise.reject(new Error('Embedding process queue full'))
    const id = ++lastId
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        if (target === current) stop('Embedding process timed out')
      }, LONGEST_ANSWER_MS).unref()
      pending.set(id, { resolve, reject, timer })
      const failed = () => {
        if (target === current) stop('Embedding process dispatch failed')
      }
      try {
        target.send({ ...request, id } satisfies EmbeddingRequest, (error) => error && failed())
      } catch {
        failed()
      }
    })
  }

  async function initialize(): Promise<void> {
    const target = getProcess()
    try {
      const value = await send(target, { type: 'initialize' })
      if (value !== true || target !== current) throw new Error('Embedding initialization failed')
      ready = true
      isDownloading = false
      failure = ''
    } catch (error) {
      if (target === current) stop('Embedding initialization failed')
      throw error
    }
  }

  async function ensureEmbeddingModel(): Promise<void> {
    if (ready) return
    if (!starting) {
      const attempt = initialize().finally(() => {
        if (starting === attempt) starting = null
      })
      starting = attempt
    }
    await starting
  }

  /** Never fails: callers that need the model try again. */
  async function warmUpEmbeddings(): Promise<void> {
    isLost = false
    try {
      await ensureEmbeddingModel()
    } catch (error) {
      // Without a network this comes every half a minute.
      const reason = errorText((error as Error).cause ?? error)
      if (reason !== failure) console.warn('[Embeddings] Warmup failed:', errorText(error))
      failure = reason
    }
  }

  return {
    isEmbeddingModelReady: () => ready,
    getModelState: () => ({ modelReady: ready, isDownloading, failure }),
    async embedText(text: string, { isOneOfMany }: Pick<EmbeddingRequest, 'isOneOfMany'> = {}): Promise<Float32Array> {
      await ensureEmbeddingModel()
      if (!current) throw new Error('Embedding process unavailable')
      const value = await send(current, { type: 'embed', text, isOneOfMany })
      const isVector = value instanceof Float32Array && value.length === VECTOR_LENGTH && value.every(Number.isFinite)
      if (!isVector) throw new Error('Invalid embedding result')
      return value.slice()
    },
    warmUpEmbeddings,
    /** Starts a process that has ended anew. One that never worked is left to those who have texts for it. */
    async reviveEmbeddings(): Promise<void> {
      if (isLost) await warmUpEmbeddings()
    },
    stopEmbeddingProcess: stop,
  }
}
