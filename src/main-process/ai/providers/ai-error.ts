import { errorText } from '#shared/result.ts'
import type { AIConfig, AnswerEnd, TokenUsage } from './types.ts'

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

const CUT_REASONS = {
  length: ['parse', 'it reached the greatest length that the model allows.'],
  blocked: ['content_policy', 'the AI service blocked the rest of it.'],
  silence: ['network', 'nothing more came for a minute.'],
  connection: ['network', 'the connection was lost.'],
  failure: ['unknown', 'the AI service reported an error.'],
  ended: ['unknown', 'another question was asked.'],
} satisfies Record<string, [AIErrorType, string]>

/** Why an answer ended before it was complete, the same for all vendors. */
export type CutReason = keyof typeof CUT_REASONS

/** An answer came only in part, or not at all. */
export class CutAnswerError extends Error {
  override readonly name = 'CutAnswerError'
  readonly reason: CutReason

  constructor(reason: CutReason, options?: ErrorOptions) {
    super(`The answer was cut off: ${CUT_REASONS[reason][1]}`, options)
    this.reason = reason
  }
}

export const toAnswerEnd = (usage: TokenUsage, cut?: CutReason): AnswerEnd => ({
  usage,
  ...(cut && { cut: new CutAnswerError(cut) }),
})

/** Whether the request was ended because nobody waits for its answer any more, which is no failure. */
export const isEndedRequest = (error: unknown): boolean => error instanceof CutAnswerError && error.reason === 'ended'

/** A failure of Ollama in its own words, which are for the user. */
export class OllamaError extends Error {
  override readonly name = 'OllamaError'
  /** Missing when the answer had begun, or no server was reached. */
  readonly status?: number

  constructor(message: string, { status, ...options }: ErrorOptions & { status?: number } = {}) {
    super(message, options)
    this.status = status
  }
}

type ErrorClass = abstract new (...args: never[]) => Error
const kinds = new Map<ErrorClass, AIErrorType>()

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
  // One provider reports a wrong key with this status.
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
  if (error instanceof CutAnswerError) return CUT_REASONS[error.reason][0]
  if (error instanceof OllamaError && error.status === undefined) return 'network'
  const byStatus = typeOfStatus(error)
  if (byStatus) return byStatus
  for (const [member, type] of kinds) if (error instanceof member) return type
  const message = errorText(error ?? '').toLowerCase()
  return WORDS.find(([words]) => words.test(message))?.[1] ?? 'unknown'
}

/** What the user reads below a part of an answer that ended with this error. */
export function describeCut(error: unknown): string {
  if (error instanceof OllamaError) return error.message
  if (error instanceof CutAnswerError) return CUT_REASONS[error.reason][1]
  const type = classifyAIError(error)
  const reason = type === 'network' ? 'connection' : type === 'content_policy' ? 'blocked' : 'failure'
  return CUT_REASONS[reason][1]
}

/** Vendors shut their models down after a year or so. */
export const isUnknownModel = (error: unknown): boolean => (error as { status?: unknown } | null)?.status === 404

/** A wrong key, a model that does not exist, or a server of the user's own that does not run. */
export function isSetupError(error: unknown, { useManagedAI }: AIConfig): boolean {
  if (useManagedAI) return false
  if (error instanceof OllamaError && error.status === undefined) return true
  return classifyAIError(error) === 'auth' || isUnknownModel(error)
}
