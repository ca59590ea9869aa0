import { register } from 'node:module'
import { setPriority } from 'node:os'
import { pathToFileURL } from 'node:url'
import { errorText } from '#shared/result.ts'
import { countFreeThreads } from '../local-models/free-threads.ts'
import type {
  SuggestionProcessAnswer,
  SuggestionProcessConfig,
  SuggestionProcessMessage,
  SuggestionProcessRequest,
} from '../local-models/suggestions/model-process.ts'

/** What is used of the engine, which is installed apart from the program's own packages. */
interface Engine {
  getLlama(options: object): Promise<{
    /** Holds for what is asked from then on. */
    maxThreads: number
    loadModel(options: { modelPath: string }): Promise<{
      createContext(options: { contextSize: number }): Promise<{ getSequence(): unknown }>
    }>
  }>
  LlamaCompletion: new (options: { contextSequence: unknown }) => Completion
}
interface Completion {
  generateCompletionWithMeta(
    text: string,
    options: {
      maxTokens: number
      signal: AbortSignal
      stopOnAbortSignal: boolean
      customStopTriggers: string[]
      onTextChunk(text: string): void
    },
  ): Promise<unknown>
}

const { llamaModulePath, modelPath, runtime } = JSON.parse(
  Buffer.from(process.env.YORV_LOCAL_SUGGESTION_CONFIG!, 'base64').toString(),
) as SuggestionProcessConfig

const MOST_TOKENS = 40
const LONG_PREFIX = 2000

/** The engine asks packages for the folders of their libraries. Those for graphics cards are no packages here. */
function offerLibraries(version: string, folders: Record<string, string>): void {
  const modules = Object.entries(folders).map(([name, binsDir]) => {
    const answer = JSON.stringify({ binsDir, packageVersion: version })
    const source = `export const getBinsDir = () => (${answer})`
    return [`@node-llama-cpp/${name}`, `data:text/javascript,${encodeURIComponent(source)}`]
  })
  const hook = `const modules = new Map(${JSON.stringify(modules)})
    export const resolve = (name, context, next) =>
      modules.has(name) ? { url: modules.get(name), shortCircuit: true } : next(name, context)`
  register(`data:text/javascript,${encodeURIComponent(hook)}`)
}

async function load() {
  if (runtime?.gpu) offerLibraries(runtime.version, runtime.packages)
  const { getLlama, LlamaCompletion } = (await import(pathToFileURL(llamaModulePath).href)) as Engine
  const llama = await getLlama({ gpu: runtime?.gpu ?? false, build: 'never', skipDownload: true })
  const model = await llama.loadModel({ modelPath })
  const context = await model.createContext({ contextSize: 2048 })
  return { llama, completion: new LlamaCompletion({ contextSequence: context.getSequence() }) }
}
let loaded: ReturnType<typeof load> | undefined

/**
 * The excerpt moves on with each key once a note is long. When it begins at a line the model has already read most of
 * it, and answers several times as fast.
 */
function beginAtLine(prefix: string): string {
  const line = prefix.length < LONG_PREFIX ? -1 : prefix.indexOf('\n')
  return line < prefix.length / 2 ? prefix.slice(line + 1) : prefix
}

/** Ends the suggestion with its paragraph, and where it would repeat what follows the cursor. */
function findStops(suffix: string): string[] {
  const [rest = ''] = suffix.split('\n', 1)
  const next = suffix.trimStart().slice(0, 16).trimEnd()
  return [rest.trim() ? '\n' : '\n\n', ...(next.length > 3 ? [next] : [])]
}

const running = new Map<string, AbortController>()
const send = (answer: SuggestionProcessAnswer) => process.send?.(answer)

async function suggest(id: number, request: SuggestionProcessRequest & { type: 'suggest' }): Promise<unknown> {
  const { clientRequestId, prefix, suffix } = request
  const control = new AbortController()
  running.set(clientRequestId, control)
  const { signal } = control
  const start = performance.now()
  const since = () => performance.now() - start
  let firstTokenLatencyMs: number | undefined
  let written = ''
  // Models write a word together with the space before it. What goes on without one would belong to the word before.
  const endsInSpace = /\S $/.test(prefix)
  const text = () => (endsInSpace ? (/^ (.*)/s.exec(written)?.[1] ?? '') : written)
  try {
    const { llama, completion } = await (loaded ??= load())
    llama.maxThreads = countFreeThreads()
    await completion.generateCompletionWithMeta(beginAtLine(endsInSpace ? prefix.slice(0, -1) : prefix), {
      maxTokens: MOST_TOKENS,
      signal,
      stopOnAbortSignal: true,
      customStopTriggers: findStops(suffix),
      onTextChunk(chunk) {
        written += chunk
        firstTokenLatencyMs ??= since()
        send({ id, type: 'partial', result: text(), latencyMs: since() })
      },
    })
  } catch (error) {
    if (!signal.aborted) throw error
  } finally {
    running.delete(clientRequestId)
  }
  return { text: text(), cancelled: signal.aborted, totalLatencyMs: since(), firstTokenLatencyMs }
}

// What the user does comes first.
setPriority(10)

process.on('message', (message: SuggestionProcessMessage) => {
  if (message.type === 'cancel') return running.get(message.clientRequestId)?.abort()
  const { id } = message
  const work = message.type === 'initialize' ? (loaded ??= load()).then(() => true) : suggest(id, message)
  work.then(
    (result) => send({ id, type: 'result', result }),
    (error) => send({ id, type: 'error', error: errorText(error) }),
  )
})
process.on('disconnect', () => process.exit())
