import { existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { digestOf, saveBody } from '../../downloads/index.ts'
import { serviceAddresses } from '../../service-addresses.ts'

interface ModelFile {
  name: string
  /** The file's path in the model's folder on the download server. */
  from: string
  sha256: string
  /** Somewhat more than it has. */
  mostBytes: number
}

/** A fixed version of a model. A later version would be another model, whose vectors can't be compared with these. */
export interface PinnedModel {
  /** The model's name on the download server. */
  modelName: string
  revision: string
  files: ModelFile[]
}

export const SENTENCE_MODEL: PinnedModel = {
  modelName: 'sentence-transformers/all-MiniLM-L6-v2',
  revision: '1110a243fdf4706b3f48f1d95db1a4f5529b4d41',
  files: [
    {
      name: 'vocab.txt',
      from: 'vocab.txt',
      sha256: '07eced375cec144d27c900241f3e339478dec958f92fddbc551f295c992038a3',
      mostBytes: 250_000,
    },
    {
      name: 'model.onnx',
      from: 'onnx/model.onnx',
      sha256: '6fd5d72fe4589f189f8ebc006442dbb529bb7ce38f8082112682524616046452',
      mostBytes: 100_000_000,
    },
  ],
}

/** A download that was cut off goes on where it ended. */
async function download(
  address: string,
  target: string,
  { sha256, mostBytes }: ModelFile,
  onBytes?: () => void,
): Promise<void> {
  const partial = `${target}.partial`
  const begun = statSync(partial, { throwIfNoEntry: false })?.size ?? 0
  const answer = await fetch(address, begun ? { headers: { range: `bytes=${begun}-` } } : {})
  // Nothing is left to send when only the renaming was missing.
  if (answer.status !== 416) {
    if (!answer.ok || !answer.body) throw new Error(`HTTP ${answer.status} from ${new URL(answer.url).host}`)
    await saveBody(answer.body, partial, { from: answer.status === 206 ? begun : 0, mostBytes, onBytes })
  }
  if ((await digestOf(partial)) !== sha256) {
    rmSync(partial)
    throw new Error(`checksum mismatch: ${address}`)
  }
  renameSync(partial, target)
}

interface Providing {
  hub?: string
  /** Called for each received piece of a file. */
  onDownload?(): void
}

/** The folder with the model's files. Those that are missing or damaged are fetched. */
export async function provideModel(
  cacheFolder: string,
  { modelName, revision, files }: PinnedModel,
  { hub = serviceAddresses().modelHub, onDownload }: Providing = {},
): Promise<string> {
  const folder = join(cacheFolder, modelName)
  mkdirSync(folder, { recursive: true })
  for (const file of files) {
    const { name, from, sha256 } = file
    const target = join(folder, name)
    if (existsSync(target) && (await digestOf(target)) === sha256) continue
    await download(`${hub}/${modelName}/resolve/${revision}/${from}`, target, file, onDownload)
  }
  return folder
}
