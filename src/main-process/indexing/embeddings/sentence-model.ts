import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { InferenceSession, Tensor } from 'onnxruntime-node'
import { createTokenizer } from './word-pieces.ts'

/** The model cannot look further. */
const LONGEST = 512

/** Loads a sentence model from its folder and gives the function that turns a text into a vector of length 1. */
export async function loadSentenceModel(folder: string): Promise<(text: string) => Promise<Float32Array>> {
  const tokenize = createTokenizer(await readFile(join(folder, 'vocab.txt'), 'utf8'), LONGEST)
  // Two threads leave the machine to its user.
  const session = await InferenceSession.create(join(folder, 'model.onnx'), { intraOpNumThreads: 2 })

  return async (text) => {
    const tokens = tokenize(text)
    const input = (valueOf: (token: number) => number) =>
      new Tensor(
        'int64',
        BigInt64Array.from(tokens, (token) => BigInt(valueOf(token))),
        [1, tokens.length],
      )
    const feeds: Record<string, Tensor> = {
      input_ids: input((token) => token),
      attention_mask: input(() => 1),
      token_type_ids: input(() => 0),
    }
    const given = Object.fromEntries(session.inputNames.map((name) => [name, feeds[name]!]))
    const output = (await session.run(given))[session.outputNames[0]!]!
    return averageDirection(output.data as Float32Array, tokens.length)
  }
}

/** The sentence's vector is the mean of those of its pieces. */
function averageDirection(pieces: Float32Array, count: number): Float32Array {
  const vector = new Float32Array(pieces.length / count)
  for (const [at, value] of pieces.entries()) vector[at % vector.length]! += value
  const length = Math.hypot(...vector) || 1
  return vector.map((value) => value / length)
}
