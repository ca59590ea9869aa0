import { setPriority } from 'node:os'
import type { EmbeddingAnswer, EmbeddingRequest } from '../indexing/embeddings/embedding-client.ts'
import { provideModel } from '../indexing/embeddings/model-files.ts'
import { loadSentenceModel } from '../indexing/embeddings/sentence-model.ts'

const { cacheDir, modelName } = JSON.parse(process.env.YORV_EMBEDDING_CONFIG!)
let model: ReturnType<typeof loadSentenceModel> | undefined

async function answer({ type, text }: EmbeddingRequest): Promise<unknown> {
  model ??= provideModel(cacheDir, modelName).then(loadSentenceModel)
  const embed = await model
  return type === 'initialize' ? true : embed(text ?? '')
}

// What the user does comes first.
setPriority(10)

process.on('message', (request: EmbeddingRequest) => {
  answer(request).then(
    (value) => process.send?.({ id: request.id, ok: true, value } satisfies EmbeddingAnswer),
    () => process.send?.({ id: request.id, ok: false } satisfies EmbeddingAnswer),
  )
})
process.on('disconnect', () => process.exit())
