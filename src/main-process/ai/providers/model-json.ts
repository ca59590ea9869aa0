/** Reads the JSON of an answer, also out of a code block or from between other words. Throws when there is none. */
export function parseModelJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    const fenced = /```(?:json)?([\s\S]*?)```/i.exec(text)?.[1]?.trim()
    if (fenced) return JSON.parse(fenced)
    const start = text.indexOf('{')
    const end = text.lastIndexOf('}')
    if (start >= 0 && end > start) return JSON.parse(text.slice(start, end + 1))
    throw new Error('AI response did not contain a JSON object')
  }
}
