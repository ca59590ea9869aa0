import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream, existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import { pipeline } from 'node:stream/promises'

interface ModelFile {
  name: string
  /** Where it lies in the model's folder at the hub. */
  from: string
  /** Of a file that the hub itself names no digest for. */
  sha256?: string
}

const FILES: ModelFile[] = [
  { name: 'vocab.txt', from: 'vocab.txt', sha256: '07eced375cec144d27c900241f3e339478dec958f92fddbc551f295c992038a3' },
  { name: 'model.onnx', from: 'onnx/model.onnx' },
]

async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

/**
 * The hub names the digest and size of a large file itself and then sends it from elsewhere, so both are checked. A
 * download that was cut off goes on where it ended.
 */
async function download(address: string, target: string, known: string | undefined, load: typeof fetch): Promise<void> {
  const partial = `${target}.partial`
  const answer = await load(address, { redirect: 'manual' })
  const sha256 = known ?? answer.headers.get('x-linked-etag')?.replaceAll('"', '')
  const size = Number(answer.headers.get('x-linked-size') ?? answer.headers.get('content-length'))
  if (!sha256) throw new Error(`No digest for ${address}`)
  const location = answer.headers.get('location')
  const source = location ? new URL(location, address).href : address
  await answer.body?.cancel()

  const begun = statSync(partial, { throwIfNoEntry: false })?.size ?? 0
  if (!size || begun < size) {
    const body = await load(source, begun ? { headers: { range: `bytes=${begun}-` } } : {})
    if (!body.ok || !body.body) throw new Error(`HTTP ${body.status} from ${new URL(source).host}`)
    const flags = body.status === 206 ? 'a' : 'w'
    await pipeline(Readable.fromWeb(body.body as ReadableStream), createWriteStream(partial, { flags }))
  }
  if (statSync(partial).size < size) throw new Error(`download truncated: ${address}`)
  if ((await digestOf(partial)) !== sha256) {
    rmSync(partial)
    throw new Error(`checksum mismatch: ${address}`)
  }
  renameSync(partial, target)
}

/** The folder with the model's files, which are fetched when they are missing. */
export async function provideModel(
  cacheFolder: string,
  model: string,
  hub = 'https://huggingface.co',
  load = fetch,
): Promise<string> {
  const folder = join(cacheFolder, model)
  for (const { name, from, sha256 } of FILES) {
    const target = join(folder, name)
    if (existsSync(target)) continue
    mkdirSync(dirname(target), { recursive: true })
    await download(`${hub}/${model}/resolve/main/${from}`, target, sha256, load)
  }
  return folder
}
