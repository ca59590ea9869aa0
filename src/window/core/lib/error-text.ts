/** What users and callers read of a failure. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))
