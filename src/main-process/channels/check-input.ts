import { z } from 'zod'
import type { RequestAnswer, RequestArgs, RequestName } from '#shared/channels'
import type { Answer, ChannelRegistry, Page, RequestHandlers } from './types.ts'

export const nonEmptyStringSchema = z.string().min(1)

/** Raw bytes in any form that crosses from a page; handlers get a byte array over the same memory. */
export const bytesSchema = z
  .custom<ArrayBuffer | ArrayBufferView>(
    (value) => value instanceof ArrayBuffer || ArrayBuffer.isView(value),
    'expected bytes',
  )
  .transform((value) =>
    value instanceof ArrayBuffer
      ? new Uint8Array(value)
      : new Uint8Array(value.buffer, value.byteOffset, value.byteLength),
  )

const INVALID = { success: false, error: 'invalid input' } as const

interface InputCheck<Name extends RequestName, Schema> {
  schema: Schema
  /** Gathers several arguments into the one record of the schema. Without it the first argument is checked. */
  input?: (...args: RequestArgs<Name>) => unknown
  /** Logged instead of the schema's own words; null logs nothing. */
  reason?: string | null
}

/** Handlers by channel, as in the registry, so that the compiler checks each handler's result. */
type CheckedHandlers<Input> = {
  [Name in RequestName]: (page: Page, input: Input) => Answer<RequestAnswer<Name>>
}

/** What the page gets instead of an answer; left out, it is a failed result. */
type Refusal<Type> = typeof INVALID extends Type ? { refusal?: Type } : { refusal: Type }

/**
 * Serves a request whose input must match a schema; fields that the schema does not list are dropped. What does not
 * match is logged, never with its values, and the handler is not called.
 */
export function handleChecked<Name extends RequestName, Schema extends z.ZodType>(
  { handle }: Pick<ChannelRegistry, 'handle'>,
  name: Name,
  check: InputCheck<Name, Schema> & Refusal<RequestAnswer<Name>>,
  handler: CheckedHandlers<z.output<Schema>>[Name],
): void {
  const { schema, input, reason, refusal = INVALID } = check
  const checked = (page: Page, ...args: RequestArgs<Name>) => {
    const result = schema.safeParse(input ? input(...args) : args[0])
    if (result.success) return handler(page, result.data)
    if (reason !== null) logIpcValidationRejection(name, reason ?? result.error)
    return refusal
  }
  handle(name, checked as RequestHandlers[Name])
}

/** The check of a single text that must not be empty. */
export const nonEmptyText = (argument: string) => ({
  schema: nonEmptyStringSchema,
  reason: `${argument} must be non-empty string`,
})

/** The validated value; throws where the caller is meant to see the call fail. */
export function parseIpcInput<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
  channel: string,
): z.output<Schema> {
  const result = schema.safeParse(value)
  if (result.success) return result.data
  console.warn(`[IPC] validation failed on ${channel}:`, z.flattenError(result.error))
  throw new Error(`Invalid input for ${channel}`)
}

/** The reason is a fixed text or the schema's failure; an input itself never gets into the log. */
export function logIpcValidationRejection(channel: string, reason: string | z.ZodError): void {
  console.warn(`[ipc-validation] rejected ${channel}: ${typeof reason === 'string' ? reason : describeFailure(reason)}`)
}

/** On one line, where the library's own message takes ten. */
const describeFailure = (error: z.ZodError) =>
  error.issues.map(({ path, message }) => (path.length ? `${path.join('.')}: ${message}` : message)).join('; ')
