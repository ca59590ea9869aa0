import { hasPassed } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { classifyAIError, isEndedRequest, isUnknownModel } from './ai-error.ts'
import type { AIConfig } from './types.ts'

const FAILURE_THRESHOLD = 5
/** Only failures that follow each other within this time count as a run. */
const FAILURE_WINDOW = 60_000
const COOL_DOWN = 30_000

interface BreakerRecord {
  state: 'closed' | 'open' | 'half_open'
  consecutiveFailures: number
  lastFailureAt: number
  openedAt: number
}

const records = new Map<string, BreakerRecord>()

function recordOf(key: string): BreakerRecord {
  let record = records.get(key)
  if (!record) {
    record = { state: 'closed', consecutiveFailures: 0, lastFailureAt: 0, openedAt: 0 }
    records.set(key, record)
  }
  return record
}

const LOG = '[aiService] circuit breaker'

export const breakerKey = ({ useManagedAI, provider }: AIConfig): string => (useManagedAI ? 'managed' : provider)

/**
 * Throws while requests to the service are paused after a run of network failures. Don't record this error as another
 * failure.
 */
export function assertBreakerAllows(key: string): void {
  const record = recordOf(key)
  if (record.state !== 'open') return
  if (!hasPassed(COOL_DOWN, record.openedAt))
    throw new Error('AI service temporarily unavailable, will retry automatically')
  record.state = 'half_open'
  console.warn(`${LOG} [${key}]: open -> half_open (cooldown elapsed, allowing probe request)`)
}

export function recordBreakerSuccess(key: string): void {
  const record = recordOf(key)
  if (record.state !== 'closed') console.log(`${LOG} [${key}]: ${record.state} -> closed (probe succeeded)`)
  records.delete(key)
}

/**
 * Counts only network failures: a wrong key, an unknown model or a rate limit is no reason to stop asking. A server on
 * the user's own machine is never paused, since the user may have started it by the next question.
 */
export function recordBreakerFailure(key: string, error: unknown): void {
  if (key === 'ollama' || isEndedRequest(error) || isUnknownModel(error)) return
  if (!['network', 'unknown'].includes(classifyAIError(error))) return
  const record = recordOf(key)
  const now = Date.now()
  if (now - record.lastFailureAt > FAILURE_WINDOW) record.consecutiveFailures = 0
  record.consecutiveFailures++
  record.lastFailureAt = now
  if (record.state === 'half_open') {
    console.warn(`${LOG} [${key}]: half_open -> open (probe failed: ${errorText(error)})`)
  } else if (record.consecutiveFailures >= FAILURE_THRESHOLD) {
    const run = `${record.consecutiveFailures} consecutive failures in ${FAILURE_WINDOW / 1000}s window`
    console.warn(`${LOG} [${key}]: closed -> open (${run})`)
  } else return
  record.state = 'open'
  record.openedAt = now
}
