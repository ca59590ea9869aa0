import { errorText } from '#shared/result.ts'

/** A page newer than its main process asks for what is not there yet. */
export function describeLocalModelError(error: unknown, fallback: string): string {
  const text = errorText(error ?? '')
  if (/no handler registered/i.test(text)) return 'The local model service was updated. Restart Yorv, then try again.'
  return text || fallback
}
