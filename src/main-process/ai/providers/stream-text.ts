/** The parts of a body as they arrive, each when its separator has come. What follows the last one is left out. */
export async function* readStreamText(body: ReadableStream<Uint8Array>, separator: string): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  // Leaving the loop early cancels the body.
  for await (const bytes of body) {
    const parts = (rest + decoder.decode(bytes, { stream: true })).split(separator)
    rest = parts.pop()!
    yield* parts
  }
}
