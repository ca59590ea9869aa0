import { expect, test } from 'vitest'
import { testPage } from '#tests/pages/test-page.ts'
import { buildExportHtmlDocument } from './export-document.ts'

const shown = testPage()

test('an exported note runs no script, and still shows the pages and drawings in it', async () => {
  const run = (name: string) => `document.body.dataset.${name} = 'ran'`
  const note = `<p>Boats</p>
<script>${run('script')}</script>
<img src="data:," onerror="${run('handler')}">
<iframe srcdoc="<script>parent.${run('frame')}</script>"></iframe>
<a href="javascript:void (${run('link')})">link</a>
<iframe id="player" src="https://player.example/video"></iframe>
<object data="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='70' height='50'/>"></object>`
  const { page } = shown
  await page.route('https://notes.example/', (route) =>
    route.fulfill({ contentType: 'text/html', body: buildExportHtmlDocument('Boats', note) }),
  )
  await page.route('https://player.example/video', (route) =>
    route.fulfill({
      contentType: 'text/html',
      body: '<p>Video</p><script>document.body.append("is playing")</script>',
    }),
  )
  await page.goto('https://notes.example/')
  await page.getByText('link').click()
  await page.frameLocator('#player').getByText('is playing').waitFor()
  expect(await page.evaluate(() => ({ ...document.body.dataset }))).toEqual({})
  expect((await page.locator('object').boundingBox())!.width).toBe(70)
})
