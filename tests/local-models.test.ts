import { mkdir, symlink, truncate, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { onTestFinished, test } from 'vitest'
import { testEngine, testEngineFolder } from '#main/local-models/fixtures/test-engine.ts'
import { makeTinySuggestionModel } from '#main/local-models/fixtures/tiny-suggestion-model.ts'
import { createSuggestionModelFiles } from '#main/local-models/suggestions/models.ts'
import { Driver } from './driver.ts'

/** Puts a model where the downloaded one would lie. */
async function installModel(driver: Driver, words: string[]): Promise<void> {
  await testEngine.provide(AbortSignal.timeout(200_000))
  const files = createSuggestionModelFiles(join(driver.folder, 'config/Yorv/local-suggestions'))
  const model = files.modelOf('mini')
  const weights = files.weightsOf(model)
  await mkdir(dirname(weights), { recursive: true })
  await symlink(testEngineFolder, join(files.folder, 'engine'))
  await writeFile(weights, makeTinySuggestionModel(words, { isEndless: true }))
  // As long as the real one; the rest takes no space on the disk.
  await truncate(weights, model.weightBytes)
  await files.markVerified(model, '')
}

test('the model writes on after the cursor, Tab takes a word, and typing goes before', async () => {
  const driver = await Driver.start({
    notes: { 'Trip.md': 'We sail\n' },
    settings: { 'editor.localSuggestionsEnabled': true },
  })
  onTestFinished(() => driver.close())
  const { page } = driver
  await installModel(driver, [' to', ' Kiel'])
  const suggestion = page.locator('.cm-local-suggestion')

  await driver.openNote('Trip', 'We sail')
  await driver.press('Control+Home', 'End')
  await driver.type(' now')
  await suggestion.filter({ hasText: /^ to Kiel to/ }).waitFor()
  await driver.press('Tab')
  await driver.untilSaved('Trip.md', 'We sail now to\n')
  await suggestion.filter({ hasText: /^ Kiel to/ }).waitFor()
  await driver.type('morrow.')
  await driver.untilSaved('Trip.md', 'We sail now tomorrow.\n')
  await suggestion.filter({ hasText: /^ to Kiel to/ }).waitFor()
  await driver.press('Escape')
  await suggestion.waitFor({ state: 'detached' })
})
