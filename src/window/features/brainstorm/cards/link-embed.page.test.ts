import { expect, test } from 'vitest'
import type { UrlMetadata } from '#shared/channels/assistant.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

const page: UrlMetadata = {
  title: 'Rigging a cutter',
  description: 'Mast, boom and gaff.',
  domain: 'boats.example',
  imageUrl: null,
  faviconUrl: null,
  mediaProvider: null,
  mediaId: null,
  mediaType: null,
}

const show = (lookupUrlMetadata: () => Promise<UrlMetadata>) =>
  bench.show('features/brainstorm/cards/link-embed.tsx', {
    component: 'BrainstormLinkEmbed',
    props: { url: 'http://boats.invalid/cutter', title: 'Boats' },
    answers: { lookupUrlMetadata },
  })

test('a page that forbids frames is told in words, every other one is shown', async () => {
  await show(async () => ({ ...page, forbidsFrames: true }))
  await bench.page.getByText('Rigging a cutter').waitFor()
  await bench.page.getByRole('button', { name: 'Open', exact: true }).waitFor()
  expect(await bench.page.locator('iframe').count()).toBe(0)

  await show(async () => page)
  await bench.page.locator('iframe').waitFor()

  await show(() => Promise.reject(new Error('The link may work only once')))
  await bench.page.locator('iframe').waitFor()
})
