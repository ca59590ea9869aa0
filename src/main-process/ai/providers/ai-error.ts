import { errorText } from '#shared/result.ts'
import type { AIConfig } from './types.ts'

export type AIErrorType = 'rate_limit' | 'auth' | 'parse' | 'network' | 'content_policy' | 'unknown'

interface ManagedAIErrorDetails {
  errorType: AIErrorType
  /** The same call may succeed when it is repeated. */
  transient: boolean
  /** The service's own word for what went wrong. */
  code?: string
}

export class ManagedAIError extends Error {
  override readonly name = 'ManagedAIError'
  readonly errorType: AIErrorType
  readonly transient: boolean
  readonly code: string

  constructor(message: string, { errorType, transient, code = 'unknown' }: ManagedAIErrorDetails) {
    super(message)
    this.errorType = errorType
    this.transient = transient
    this.code = code
  }
}

/** The vendor gave no answer, or broke it off, because of what it is about. */
export class BlockedAnswerError extends Error {
  override readonly name = 'BlockedAnswerError'
  constructor(reason: string) {
    super(`The AI provider blocked this answer (${reason})`)
  }
}

type ErrorClass = abstract new (...args: never[]) => Error
const kinds = new Map<ErrorClass, AIErrorType>([[BlockedAnswerError, 'content_policy']])

/** Returns what a vendor's error classes mean, once its client is loaded. Their names don't survive the build. */
export function describeErrorClasses(classes: Partial<Record<AIErrorType, ErrorClass[]>>): void {
  for (const [type, members] of Object.entries(classes)) {
    for (const member of members) kinds.set(member, type as AIErrorType)
  }
}

function typeOfStatus(error: unknown): AIErrorType | undefined {
  const status = (error as { status?: unknown } | null | undefined)?.status
  if (typeof status !== 'number') return undefined
  if (status === 429) return 'rate_limit'
  if (status === 401 || status === 403) return 'auth'
  // One vendor answers so to a wrong key.
  if (status === 400) return /api key/i.test(errorText(error)) ? 'auth' : 'parse'
  return status >= 500 ? 'network' : undefined
}

/** In this order, since a message may hold words of several. */
const WORDS: [RegExp, AIErrorType][] = [
  [/429|rate limit|quota/, 'rate_limit'],
  [/401|403|unauthor|api key/, 'auth'],
  [/\b50[0234]\b|timeout|etimedout|econnrefused|econnreset|fetch failed|network error/, 'network'],
  // An answer that was cut off.
  [/^terminated$|premature close|socket hang up|other side closed/, 'network'],
  [/safety|blocked/, 'content_policy'],
  [/json|unexpected token/, 'parse'],
]

/** Gives every failure of an AI call its type, whatever was thrown. */
export function classifyAIError(error: unknown): AIErrorType {
  if (error instanceof ManagedAIError) return error.errorType
  const byStatus = typeOfStatus(error)
  if (byStatus) return byStatus
  for (const [member, type] of kinds) if (error instanceof member) return type
  const message = errorText(error ?? '').toLowerCase()
  return WORDS.find(([words]) => words.test(message))?.[1] ?? 'unknown'
}

/** A wrong key, a model that does not exist, or a server of the user's own that does not run. */
export function isSetupError(error: unknown, { provider, useManagedAI }: AIConfig): boolean {
  if (useManagedAI) return false
  const message = errorText(error)
  return (
    classifyAIError(error) === 'auth' ||
    /\b404\b/.test(message) ||
    (provider === 'ollama' && message.includes('fetch failed'))
  )
}
