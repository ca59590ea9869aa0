/** What Quick Capture adds to the end of a note. */
export const capturedText = (content: string, now: Date): string =>
  `\n\n---\n\nCaptured ${now.toISOString().slice(0, 16).replace('T', ' ')}:\n${content}`

/** Matches the lines above the captured words. */
export const CAPTURED_HEAD = String.raw`---\n\nCaptured \d{4}-\d\d-\d\d \d\d:\d\d:(?:\n|$)`
