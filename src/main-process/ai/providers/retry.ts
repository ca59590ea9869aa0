import { classifyAIError, CutAnswerError, ManagedAIError, OllamaError } from './ai-error.ts'

function isRetryableAIError(error: unknown): boolean {
  if (error instanceof ManagedAIError) return error.transient
  if (error instanceof CutAnswerError) return false
  // A slow model would be as slow again, and its server may still be at the question.
  if (error instanceof OllamaError && (error.status === undefined || error.status === 504)) return false
  return ['rate_limit', 'network'].includes(classifyAIError(error))
}

/** Runs the operation again after failures that may pass. Throws the last one as it came. */
export async function withAIRetry<Result>(operation: () => Promise<Result>, attempts = 3): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await operation()
    } catch (error) {
      if (attempt >= attempts || !isRetryableAIError(error)) throw error
      const delay = 1000 * 2 ** (attempt - 1) + Math.random() * 250
      await new Promise((resolve) => setTimeout(resolve, delay))
    }
  }
}
