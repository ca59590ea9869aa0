import { setPriority } from 'node:os'
import { describeFailure } from '../downloads/index.ts'
import type { EmbeddingAnswer, EmbeddingNews, EmbeddingRequest } from '../indexing/embeddings/embedding-client.ts'
import { provideModel } from '../indexing/embeddings/model-files.ts'
import { createThreadChoice, FEW_THREADS } from '../indexing/embeddings/model-threads.ts'

const { cacheDir, ...pinned } = JSON.parse(process.env.YORV_EMBEDDING_CONFIG!)
const chooseThreads = createThreadChoice()

async function load() {
  // Loaded here, a runtime that does not work on this machine is a failure with a reason.
  const { loadSentenceModel } = await import('../indexing/embeddings/sentence-model.ts')
  const onDownload = () => process.send?.('downloading' satisfies EmbeddingNews)
  return loadSentenceModel(await provideModel(cacheDir, pinned, { onDownload }), FEW_THREADS)
}
let loading: ReturnType<typeof load> | undefined

async function answer({ type, text, isOneOfMany }: EmbeddingRequest): Promise<unknown> {
  loading ??= load()
  const model = await loading
  if (type === 'initialize') return true
  if (isOneOfMany !== undefined) await model.useThreads(chooseThreads(isOneOfMany))
  return model.embed(text ?? '')
}

// What the user does comes first.
setPriority(10)

/** Requests run one after the other, since the model can't work on several at once. */
let last: Promise<unknown> = Promise.resolve()
process.on('message', (request: EmbeddingRequest) => {
  last = last
    .then(() => answer(request))
    .then(
      (value) => process.send?.({ id: request.id, ok: true, value } satisfies EmbeddingAnswer),
      (error) => process.send?.({ id: request.id, ok: false, error: describeFailure(error) } satisfies EmbeddingAnswer),
    )
})
process.on('disconnect', () => process.exit())
