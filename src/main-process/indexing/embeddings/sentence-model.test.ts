import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { writeTinyModel } from './fixtures/tiny-model.ts'
import { loadSentenceModel } from './sentence-model.ts'

test('a text keeps its vector when the model gets other threads', async () => {
  const folder = tempFolder()
  const { modelName } = writeTinyModel(folder, { '[UNK]': [], '[CLS]': [], '[SEP]': [], cat: [1, 0.2] })
  const model = await loadSentenceModel(join(folder, modelName), 2)
  const vector = await model.embed('cat')
  await model.useThreads(3)
  await model.useThreads(1)
  expect(await model.embed('cat')).toEqual(vector)
  expect(vector[0]).toBeGreaterThan(0.9)
})
