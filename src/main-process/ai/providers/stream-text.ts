/** The parts of a body as they arrive, each when its separator has come. What follows the last one is left out. */
export async function* readStreamText(body: ReadableStream<Uint8Array>, separator: string): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  /** A separator may have begun there. */
  const endOf = (text: string) => text.slice(Math.max(0, text.length - separator.length + 1))
  let rest = ''
  let end = ''
  // Leaving the loop early cancels the body.
  for await (const bytes of body) {
    const text = decoder.decode(bytes, { stream: true })
    // Searching all of the rest each time would take minutes where a separator never comes.
    const hasSeparator = (end + text).includes(separator)
    end = endOf(end + text)
    rest += text
    if (!hasSeparator) continue
    const parts = rest.split(separator)
    rest = parts.pop()!
    end = endOf(rest)
    yield* parts
  }
}
