/** Every section with the transcript of a recording begins and ends with a mark that starts like this. */
export const TRANSCRIPT_MARKER = '<!-- yorv:voice-transcript:'

/** Leaves out the marks, which no search should show, and keeps their lines. */
export const withoutTranscriptMarks = (text: string): string =>
  text.includes(TRANSCRIPT_MARKER) ? text.replace(/<!-- yorv:voice-transcript:\S{1,80} -->/g, '') : text

/** Whether a recording was transcribed and no words were found in it. */
export const hasEmptyTranscript = (text: string): boolean =>
  text.includes(TRANSCRIPT_MARKER) &&
  /<!-- yorv:voice-transcript:\S{1,80}:start -->\s{0,9}<!-- yorv:voice-transcript:\S{1,80}:end -->/.test(text)
