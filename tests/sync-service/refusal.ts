import type { z } from 'zod'

/** What the service answers instead of a result. */
export class Refusal extends Error {
  readonly status: number
  readonly code: string
  /** Further members of the answer. */
  readonly details: object

  constructor(status: number, code: string, message = code, details = {}) {
    super(message)
    this.status = status
    this.code = code
    this.details = details
  }
}

export const notFound = () => new Refusal(404, 'not_found')

export function check<T>(schema: z.ZodType<T>, value: unknown): T {
  const result = schema.safeParse(value)
  if (result.success) return result.data
  const [issue] = result.error.issues
  throw new Refusal(400, 'invalid_request', `${issue!.path.join('.')}: ${issue!.message}`)
}

/** Also refuses another order of fields, additional spaces and duplicate fields. */
export function checkCanonical<T>(schema: z.ZodType<T>, text: string): T {
  const value = check(schema, parseJson(text))
  if (JSON.stringify(value) !== text) throw new Refusal(400, 'invalid_request', 'not in canonical form')
  return value
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Refusal(400, 'invalid_request', 'not JSON')
  }
}
