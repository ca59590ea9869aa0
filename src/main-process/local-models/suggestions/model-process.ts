import { fork, type ChildProcess } from 'node:child_process'
import { processFile } from '#desktop/process-file.ts'
import type { RuntimeConfiguration } from '../runtime/index.ts'

/** The configuration that the process gets at its start. */
export interface SuggestionProcessConfig {
  llamaModulePath: string
  modelPath: string
  /** Set only if graphics cards are supported. */
  runtime?: RuntimeConfiguration
}

export type SuggestionProcessRequest =
  | { type: 'initialize' }
  | { type: 'suggest'; clientRequestId: string; prefix: string; suffix: string }

/** Requests carry a number, which their answers repeat. */
export type SuggestionProcessMessage =
  | (SuggestionProcessRequest & { id: number })
  | { type: 'cancel'; clientRequestId: string }

export interface SuggestionProcessAnswer {
  id: number
  /** Each request gets any number of partial answers, and then one final answer of another type. */
  type: 'partial' | 'error' | 'result'
  result?: unknown
  error?: string
  latencyMs?: number
}

type OnPartial = (answer: SuggestionProcessAnswer) => void

export type SuggestionProcess = Pick<ChildProcess, 'on' | 'once' | 'send' | 'kill' | 'stderr'>

export const forkLocalSuggestionProcess = (config: SuggestionProcessConfig): SuggestionProcess =>
  fork(processFile('local-suggestions'), [], {
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    env: {
      ...process.env,
      YORV_LOCAL_SUGGESTION_CONFIG: Buffer.from(JSON.stringify(config)).toString('base64'),
    },
  })

const KEPT_COMPLAINTS = 2000

export type ModelProcess = ReturnType<typeof startModelProcess>

/** Controls one run of the model's process. `onEnd` is called with the reason if the process ended by itself. */
export function startModelProcess(child: SuggestionProcess, onEnd: () => void) {
  const waiting = new Map<
    number,
    { resolve(result: unknown): void; reject(error: Error): void; onPartial?: OnPartial }
  >()
  let lastId = 0
  let complaints = ''
  let endReason: string | null = null
  const exited = new Promise<void>((resolve) => child.once('exit', () => resolve()))

  function end(reason: string): void {
    if (endReason !== null) return
    endReason = reason
    for (const { reject } of waiting.values()) reject(new Error(reason))
    waiting.clear()
    child.kill()
  }
  function fail(reason: string): void {
    if (endReason !== null) return
    end(reason)
    onEnd()
  }

  child.on('message', (message: unknown) => {
    const answer = (message ?? {}) as SuggestionProcessAnswer
    const request = waiting.get(answer.id)
    if (!request) return
    if (answer.type === 'partial') return request.onPartial?.(answer)
    waiting.delete(answer.id)
    if (answer.type === 'error') request.reject(new Error(answer.error || 'local model failed'))
    else request.resolve(answer.result)
  })
  child.stderr?.on('data', (piece: Buffer) => {
    const text = piece.toString().trim()
    if (!text) return
    console.warn('[local-suggestions]', text)
    complaints = `${complaints}${complaints && '\n'}${text}`.slice(-KEPT_COMPLAINTS)
  })
  child.on('error', (error: NodeJS.ErrnoException) =>
    fail(`local model ${error.code ?? error.message} at ${error.syscall ?? 'start'}`),
  )
  // By the time of this event, all output of the process has been read.
  child.on('close', (code, signal) =>
    fail(`local model exited with code ${code ?? signal}${complaints && `: ${complaints}`}`),
  )

  return {
    stop: end,
    /** Settles once the program has left its files. */
    exited,
    sendRequest(request: SuggestionProcessRequest, onPartial?: OnPartial): Promise<unknown> {
      if (endReason !== null) return Promise.reject(new Error(endReason))
      const id = ++lastId
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject, onPartial })
        // A process that has just ended reports it itself.
        child.send({ ...request, id } satisfies SuggestionProcessMessage, () => {})
      })
    },
    cancel(clientRequestId: string): void {
      if (endReason === null)
        child.send({ type: 'cancel', clientRequestId } satisfies SuggestionProcessMessage, () => {})
    },
  }
}
