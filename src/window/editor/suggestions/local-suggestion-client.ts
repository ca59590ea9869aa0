import { findAppBridge } from '#core/runtime/index.ts'
import { onSuggestionModelChange } from '#settings/index.ts'
import type { SuggestionAnswer, SuggestionContext, SuggestionRequest } from './local-suggestions.ts'

let requestCount = 0

/** The window's way to the suggestion model, which runs in the main process. */
export class LocalSuggestionClient {
  #ready: Promise<boolean> | null = null
  #warmup: Promise<boolean> | null = null
  /** The last known answer, false at first. */
  isReady = false

  /** To be called whenever another model, or none, may be ready. */
  invalidateStatus(): void {
    this.#ready = this.#warmup = null
    this.isReady = false
  }

  /** Asks the main process only once. A failure counts as no. */
  resolveReady(): Promise<boolean> {
    if (this.#ready) return this.#ready
    const ready = Promise.resolve(findAppBridge()?.localSuggestionModelStatus?.())
      .then(
        (status) => status?.state === 'ready',
        () => false,
      )
      .then((isReady) => {
        if (this.#ready === ready) this.isReady = isReady
        return isReady
      })
    return (this.#ready = ready)
  }

  /** Loads the model in advance. */
  warmup(): Promise<boolean> {
    if (this.#warmup) return this.#warmup
    const load = async () => {
      if (!(await this.resolveReady())) return false
      return (await findAppBridge()?.localSuggestionModelWarmup?.())?.success ?? false
    }
    const warmup = load()
      .catch(() => false)
      .finally(() => {
        if (this.#warmup === warmup) this.#warmup = null
      })
    return (this.#warmup = warmup)
  }

  async suggest(
    input: SuggestionContext & { notePath: string },
    { signal, onPartial }: SuggestionRequest,
  ): Promise<SuggestionAnswer | null> {
    const bridge = findAppBridge()
    if (!(await this.resolveReady()) || signal.aborted || !bridge?.localSuggestionGenerate) return null
    const requestId = `local-suggestion-${Date.now()}-${++requestCount}`
    const unsubscribe = bridge.onLocalSuggestionPartial?.((partial) => {
      if (partial.requestId === requestId && !signal.aborted && partial.suggestion)
        onPartial(partial.suggestion, partial.latencyMs)
    })
    const cancel = () => void bridge.localSuggestionGenerationCancel?.({ requestId }).catch(() => {})
    signal.addEventListener('abort', cancel, { once: true })
    try {
      const answer = await bridge.localSuggestionGenerate({ ...input, requestId })
      if (signal.aborted || !answer.success || answer.cancelled || !answer.suggestion) return null
      const { suggestion: text, latencyMs: totalLatencyMs, firstTokenLatencyMs } = answer
      return { text, totalLatencyMs, firstTokenLatencyMs }
    } finally {
      signal.removeEventListener('abort', cancel)
      unsubscribe?.()
    }
  }
}

export const localSuggestionClient = new LocalSuggestionClient()

onSuggestionModelChange(() => localSuggestionClient.invalidateStatus())
