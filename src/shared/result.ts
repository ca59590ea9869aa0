/**
 * Most requests and services tell their errors instead of throwing, since error classes do not survive the way to the
 * page. A failure without a text was the user's own choice: a dialog was closed.
 */
export type IpcResult<Data extends object = object> =
  | ({ success: true; error?: undefined } & Data)
  | ({ success: false; error?: string } & Partial<Data>)

/** An error that callers recognise by its code, which reaches the page with it. */
export const errorWithCode = (code: string, message: string) => Object.assign(new Error(message), { code })

export const errorCode = (error: unknown): string | undefined => (error as { code?: string } | null | undefined)?.code

/** What users and callers read of a failure. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))
