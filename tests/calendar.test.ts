import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { ACCOUNT, CLIENT, startGoogleStandIn } from '../src/main-process/connectors/fixtures/google-stand-in.ts'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(async () => {
  vi.unstubAllEnvs()
  await yorv?.close()
})

const inMinutes = (minutes: number) => ({ dateTime: new Date(Date.now() + minutes * 60_000).toISOString() })

test('a connected calendar stands beside the notes, with a note for each meeting', async () => {
  for (const level of ['warn', 'info', 'log'] as const) vi.spyOn(console, level).mockReturnValue()
  const google = await startGoogleStandIn({
    '/calendar/v3/users/me/calendarList': { items: [{ id: ACCOUNT, primary: true }] },
    '/calendar/v3/calendars/primary/events': {
      items: [
        {
          id: 'harbour',
          summary: 'Harbour call',
          start: inMinutes(-20),
          end: inMinutes(40),
          hangoutLink: 'https://meet.example/harbour',
        },
      ],
    },
  })
  onTestFinished(google.close)
  vi.stubEnv('YORV_GOOGLE_BASE_URL', google.address)
  vi.stubEnv('YORV_GOOGLE_CLIENT_ID', CLIENT.clientId)
  vi.stubEnv('YORV_GOOGLE_CLIENT_SECRET', CLIENT.clientSecret)
  yorv = await Driver.start({ notes: { 'Plan.md': '# Plan\n' } })
  const { page, folder } = yorv
  const opened = join(folder, 'opened')
  await mkdir(join(folder, 'bin'), { recursive: true })
  await writeFile(join(folder, 'bin/xdg-open'), `#!/bin/sh\necho "$1" > '${opened}'\n`, { mode: 0o755 })

  await yorv.runCommand('Open Settings')
  await page.getByRole('tab', { name: 'Integrations' }).click()
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await google.visit(await yorv.until('the sign-in page', async () => (await readFile(opened, 'utf8')).trim()))
  await page.getByText(`Connected as ${ACCOUNT}`).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Join Harbour call' }).click()
  await yorv.until('the call', async () => (await readFile(opened, 'utf8')) === 'https://meet.example/harbour\n')

  await page.getByRole('button', { name: 'Open Right Bar' }).click()
  await page
    .getByRole('region', { name: 'Your day' })
    .getByRole('button', { name: /^Harbour call/ })
    .click()
  await page.getByRole('button', { name: 'Take notes' }).click()
  await yorv.untilWritingIn('Harbour call')
  const [note, ...others] = await readdir(join(yorv.vault, 'Meetings - Yorv'))
  expect([note, others]).toEqual([expect.stringMatching(/^Meeting - Harbour call - .+\.md$/), []])
  const stored = await yorv.query(
    "SELECT value FROM preferences WHERE key = 'integrations.googleCalendar.refreshToken'",
  )
  // Empty on a machine without a keyring.
  expect(stored[0]!.value).toMatch(/^$|^enc_v1::/)
})
