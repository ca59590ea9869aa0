import { z } from 'zod'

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
