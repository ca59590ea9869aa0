import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { createServer, type Server } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { Driver } from './driver.ts'
import { tempFolder } from './temp-folder.ts'

let yorv: Driver
let catalogue: Server
afterEach(async () => {
  await yorv?.close()
  catalogue?.close()
})

const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

/** Knows one film and its picture. */
async function startCatalogue(): Promise<void> {
  const folder = tempFolder()
  const [key, certificate] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')]
  const request = '-x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=catalogue -addext subjectAltName=IP:127.0.0.1'
  execFileSync('openssl', ['req', ...request.split(' '), '-keyout', key, '-out', certificate], { stdio: 'ignore' })
  catalogue = createServer({ key: readFileSync(key), cert: readFileSync(certificate) }, ({ url }, response) => {
    if (url!.startsWith('/dune.png')) return response.writeHead(200, { 'content-type': 'image/png' }).end(PIXEL)
    const film = {
      pageid: 1,
      index: 1,
      title: 'Dune (2021 film)',
      description: '2021 film by Denis Villeneuve',
      thumbnail: { source: `${address}/dune.png` },
    }
    return response.end(JSON.stringify({ query: { pages: [film] } }))
  })
  await new Promise<void>((resolve) => catalogue.listen(0, '127.0.0.1', resolve))
  const address = `https://127.0.0.1:${(catalogue.address() as AddressInfo).port}`
  vi.stubEnv('YORV_CATALOGUES_BASE_URL', address)
  vi.stubEnv('NODE_EXTRA_CA_CERTS', certificate)
}

test('films are found, kept as notes, changed and moved', async () => {
  await startCatalogue()
  yorv = await Driver.start({ notes: { 'Plan.md': 'Plan' } })
  const { page } = yorv
  await yorv.press('Control+j')
  await page.getByRole('tab', { name: 'Collections' }).click()
  await page.getByRole('button', { name: 'Movies' }).click()
  const shelf = page.getByRole('region', { name: 'Movies shelf' })
  await shelf.getByRole('button', { name: 'Add a movie' }).click()
  await page.getByRole('combobox', { name: /Search movies/ }).fill('dune')
  await yorv.press('Enter')

  const entry = 'Collections/Movies/Dune (2021).md'
  const cover = 'Collections/Movies/covers/dune-2021.png'
  await yorv.untilSaved(
    entry,
    `---\ncollection: Movies\nname: Dune\ncover: "[[${cover}]]"\nstatus: Want to watch\nyear: 2021\n` +
      'director: Denis Villeneuve\n---\n\n## Review\n\n',
  )
  expect(await yorv.readBytes(cover)).toEqual(PIXEL)
  await expect.poll(() => shelf.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1)

  // Written by hand, in a way of the user's own.
  const mine =
    '---\ncollection: [Movies, Best]\nrating: ★★★½\n# seen at home\nstatus: want to watch\nmine: "x"\n---\nGood.\n'
  await yorv.write('Collections/Movies/Stalker.md', mine)
  await shelf.getByRole('button', { name: 'Stalker' }).click()
  const card = page.getByRole('dialog', { name: 'Stalker' })
  await card.getByText('3.5/5').waitFor()
  await card.getByRole('radio', { name: 'Watched' }).click()
  const changed = mine.replace('want to watch', 'Watched')
  await yorv.untilSaved('Collections/Movies/Stalker.md', changed)
  await yorv.press('Escape')

  for (const name of ['كفرناحوم', 'وجدة']) {
    await shelf.getByRole('button', { name: 'Add a movie' }).click()
    await page.getByRole('combobox', { name: /Search movies/ }).fill(name)
    await page.getByRole('option', { name: `Add “${name}”` }).click()
    await shelf.getByRole('button', { name }).waitFor()
  }

  await shelf.getByRole('button', { name: 'Movies settings' }).click()
  await page.getByLabel('Name').fill('Films')
  await yorv.press('Enter')
  await page.getByRole('region', { name: 'Films shelf' }).waitFor()
  await yorv.press('Escape')
  const films = page.getByRole('region', { name: 'Films shelf' })
  for (const name of ['Dune', 'Stalker', 'كفرناحوم', 'وجدة']) await films.getByRole('button', { name }).waitFor()
  expect(await yorv.read('Collections/Films/Stalker.md')).toBe(changed.replace('Movies', 'Films'))
  expect(await yorv.read('Collections/Films/Dune (2021).md')).toContain('"[[Collections/Films/covers/dune-2021.png]]"')
  await expect.poll(() => films.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1)

  await yorv.chooseFor('Collections, folder, collapsed', 'Rename')
  const folderName = page.getByRole('tree').getByRole('textbox', { name: 'Name' })
  await folderName.fill('Shelves')
  await folderName.press('Enter')
  const imageAddress = () => films.locator('img').getAttribute('src')
  await expect.poll(imageAddress).toContain('Shelves/Films/covers')
  await expect.poll(() => films.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1)
  await yorv.write('Shelves/Films/Mirror.md', '---\ncollection: Films\n---\n')
  for (const name of ['Dune', 'Stalker', 'Mirror']) await films.getByRole('button', { name }).waitFor()
})

test.each([
  ['the program ends', () => yorv.quit()],
  ['the dialog closes', () => yorv.press('Escape')],
])('a title that was just added is kept, although %s at once', async (_, leave) => {
  await startCatalogue()
  yorv = await Driver.start({ notes: { 'Plan.md': 'Plan' } })
  const { page } = yorv
  await yorv.press('Control+j')
  await page.getByRole('tab', { name: 'Collections' }).click()
  await page.getByRole('button', { name: 'Movies' }).click()
  await page.getByRole('region', { name: 'Movies shelf' }).getByRole('button', { name: 'Add a movie' }).click()
  await page.getByRole('combobox', { name: /Search movies/ }).fill('My film')
  await yorv.press('Enter')
  await leave()
  await yorv.until('the note', async () => (await yorv.read('Collections/Movies/My film.md')).includes('My film'))
})
