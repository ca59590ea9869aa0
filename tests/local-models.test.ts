import { readdirSync, readFileSync } from 'node:fs'
import { mkdir, symlink, truncate, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { testEngine, testEngineFolder } from '#main/local-models/fixtures/test-engine.ts'
import { makeTinySuggestionModel } from '#main/local-models/fixtures/tiny-suggestion-model.ts'
import { createSuggestionModelFiles } from '#main/local-models/suggestions/models.ts'
import { Driver } from './driver.ts'
import { openSettings } from './sync-service/sync-steps.ts'

/** Puts a model where the downloaded one would lie. */
async function installModel(driver: Driver, words: string[]): Promise<void> {
  await testEngine.provide(AbortSignal.timeout(200_000))
  const files = createSuggestionModelFiles(join(driver.folder, 'config/Yorv/local-suggestions'))
  const model = files.modelOf('mini')
  const weights = files.weightsOf(model)
  await mkdir(dirname(weights), { recursive: true })
  await symlink(testEngineFolder, join(files.folder, 'engine'))
  await writeFile(weights, makeTinySuggestionModel(words, { isEndless: true }))
  // Gives the file the length of the real model, without using space on the disk.
  await truncate(weights, model.weightBytes)
  await files.markVerified(model, '')
}

/** Whether a process of this program holds a model in memory. */
const isModelRunning = (driver: Driver) =>
  readdirSync('/proc').some((id) => {
    try {
      const environment = readFileSync(`/proc/${id}/environ`, 'utf8')
      return environment.includes('YORV_LOCAL_SUGGESTION_CONFIG') && environment.includes(driver.folder)
    } catch {
      return false
    }
  })

test('the model writes on after the cursor, Tab takes a word, typing goes before, and switching off ends it', async () => {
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
  await suggestion.filter({ hasText: /^ to Kiel$/ }).waitFor()
  await driver.press('Tab')
  await driver.untilSaved('Trip.md', 'We sail now to\n')
  await suggestion.filter({ hasText: /^ Kiel$/ }).waitFor()
  await driver.type('morrow.')
  await driver.untilSaved('Trip.md', 'We sail now tomorrow.\n')
  await suggestion.filter({ hasText: /^ to Kiel$/ }).waitFor()
  await driver.press('Escape')
  await suggestion.waitFor({ state: 'detached' })

  expect(isModelRunning(driver)).toBe(true)
  const settings = await openSettings(driver, 'Editor')
  await settings.getByRole('switch', { name: 'Disable local suggestions' }).click()
  await driver.until('the end of the model', async () => !isModelRunning(driver))
})
