/**
 * Most requests and services tell their errors instead of throwing, since error classes do not survive the way to the
 * page. A failure without a text was the user's own choice: a dialog was closed.
 */
export type IpcResult<Data extends object = object> =
  | ({ success: true; error?: undefined } & Data)
  | ({ success: false; error?: string } & Partial<Data>)

/** What users and callers read of a failure. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))
