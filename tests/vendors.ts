import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { LLMock } from '@copilotkit/aimock'

/** What the vendors of AI models refuse today, by the address and the body of a request. */
const REFUSED: [RegExp, number][] = [
  // Models of others, and those that are shut down or soon will be.
  [/^\S*\/completions [^]*"model":"(?!gpt-[^34])/, 404],
  [/^\S*\/transcriptions [^]*name="model"\r\n\r\n(?!gpt-[^34])/, 404],
  [/^\S*\/messages [^]*"model":"(?!claude-(?!\d|sonnet-4))/, 404],
  [/^\S*\/models\/(?!gemini-(?![12]\.))/, 404],
  [/^\S*[?&]key=/, 400],
  [/"(?:temperature|top_?p)":/i, 400],
  // An answer that was begun for the model.
  [/"role":"(?:assistant|model)"(?![^]*"role":)/, 400],
  [/^\S*\/completions (?![^]*"reasoning_effort":"none")[^]*"tools":/, 400],
  [/name="(?:language"|response_format"\s+text)/, 400],
]

/** Stands in for all vendors. */
export const createVendors = (): LLMock =>
  new LLMock({ port: 0 }).mount('', {
    async handleRequest(request, response) {
      const body = await buffer(request)
      const refusal = REFUSED.find(([pattern]) => pattern.test(`${request.url} ${body}`))
      if (refusal) {
        const message = `Refused by ${refusal[0]}`
        response.writeHead(refusal[1]).end(JSON.stringify({ error: { message } }))
        return true
      }
      // The mock reads the body once more.
      const again = Readable.from([body])
      request.on = again.on.bind(again) as typeof request.on
      return false
    },
  })
