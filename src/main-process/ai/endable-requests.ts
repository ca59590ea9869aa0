import type { Page } from '../channels/index.ts'
import type { Context } from './context.ts'
import { CutAnswerError, isLocalModel, type AIConfig } from './providers/index.ts'

export type EndableRequests = ReturnType<typeof createEndableRequests>

/** Lets windows cancel requests by the ids that they have given them. */
export function createEndableRequests({ channels }: Pick<Context, 'channels'>) {
  const running = new Map<string, () => void>()
  channels.listen('end-ai-request', (_page, id) => running.get(id)?.())

  /**
   * Runs a request whose answer only this page needs, and cancels it when the page closes. This applies only to Ollama,
   * which answers one question after the other. Other services charge for a request in any case.
   */
  return async function runEndable<Result>(
    page: Page,
    id: string,
    config: AIConfig,
    run: (config: AIConfig) => Promise<Result>,
  ): Promise<Result> {
    if (!isLocalModel(config)) return run(config)
    const leaving = new AbortController()
    const end = () => leaving.abort(new CutAnswerError('ended'))
    running.set(id, end)
    const stop = page.onGone(end)
    try {
      return await run({ ...config, ended: leaving.signal })
    } finally {
      stop()
      running.delete(id)
    }
  }
}
