import { expect, test } from 'vitest'
import type { LocalSuggestionModelStatus } from '#shared/channels/local-models.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('a download that was started before the settings were opened ends on the screen, too', async () => {
  let isDone = false
  const localSuggestionModelStatus = async () =>
    ({
      success: true,
      selectedTier: isDone ? 'mini' : null,
      downloadingTier: isDone ? null : 'mini',
      models: [{ tier: 'mini', installed: isDone }],
    }) as LocalSuggestionModelStatus
  const world = await bench.show('settings/screen/settings-modal.tsx', {
    props: { initialCategory: 'editor' },
    answers: { localSuggestionModelStatus },
  })
  const { page } = bench
  await page.getByRole('button', { name: 'Pause' }).waitFor()
  world.send('onLocalSuggestionDownloadProgress', { tier: 'mini', file: 'weights', percent: 100 })
  await page.getByText('100%').waitFor()
  isDone = true
  await page.getByLabel('Mini model selected').waitFor()
  expect(await page.getByRole('button', { name: 'Pause' }).count()).toBe(0)
})
