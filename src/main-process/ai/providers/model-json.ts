/** Reads the JSON of an answer, even from between other words or from a code block. Throws if there is none. */
export function parseModelJson(text: string): unknown {
  // Notes in it may hold code blocks of their own, so the braces count first.
  const object = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  const fenced = /```(?:json)?([\s\S]*?)```/i.exec(text)?.[1] ?? ''
  for (const candidate of [text, object, fenced]) {
    try {
      return JSON.parse(candidate)
    } catch {
      // The next one may be it.
    }
  }
  throw new Error('AI response did not contain a JSON object')
}
