/** For text that becomes part of one line: a line break in it would tear the line apart. */
export const toOneLine = (text: string): string => text.replace(/(?<!\s)\s*[\n\r\u2028\u2029]\s*/g, ' ')
