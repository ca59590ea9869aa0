import { setPriority } from 'node:os'
import { describeFailure } from '../downloads/index.ts'
import type { EmbeddingAnswer, EmbeddingRequest } from '../indexing/embeddings/embedding-client.ts'
import { provideModel } from '../indexing/embeddings/model-files.ts'

const { cacheDir, ...pinned } = JSON.parse(process.env.YORV_EMBEDDING_CONFIG!)

async function load() {
  // Loaded here, a runtime that does not work on this machine is a failure with a reason.
  const { loadSentenceModel } = await import('../indexing/embeddings/sentence-model.ts')
  return loadSentenceModel(await provideModel(cacheDir, pinned))
}
let model: ReturnType<typeof load> | undefined

async function answer({ type, text }: EmbeddingRequest): Promise<unknown> {
  model ??= load()
  const embed = await model
  return type === 'initialize' ? true : embed(text ?? '')
}

// What the user does comes first.
setPriority(10)

process.on('message', (request: EmbeddingRequest) => {
  answer(request).then(
    (value) => process.send?.({ id: request.id, ok: true, value } satisfies EmbeddingAnswer),
    (error) => process.send?.({ id: request.id, ok: false, error: describeFailure(error) } satisfies EmbeddingAnswer),
  )
})
process.on('disconnect', () => process.exit())
