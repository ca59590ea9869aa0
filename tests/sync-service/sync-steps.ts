import type { Locator } from 'playwright-core'
import type { Driver, DriverOptions } from '../driver.ts'
import type { Devices } from './devices.ts'
import type { SyncService } from './service.ts'

export const ACCOUNT = { email: 'ada@example.com', password: 'a quiet harbour', vaultPassword: 'nine green lanterns' }

/** Opens a category of the settings, as a user does. */
export async function openSettings(
  yorv: Driver,
  category: 'Account' | 'Appearance' | 'Editor' | 'Sync',
): Promise<Locator> {
  const settings = yorv.page.getByRole('dialog', { name: 'Settings' })
  if (!(await settings.isVisible())) await yorv.press('Control+,')
  await settings.getByRole('tab', { name: category, exact: true }).click()
  return settings
}

export const closeSettings = (yorv: Driver) => yorv.press('Escape')

/** Makes an account, which has to be confirmed by the link in the mail. */
export async function createAccount(yorv: Driver, account = ACCOUNT): Promise<Locator> {
  const settings = await openSettings(yorv, 'Account')
  await settings.getByRole('radio', { name: 'Sign up' }).click()
  await settings.getByLabel('Email', { exact: true }).fill(account.email)
  await settings.getByRole('textbox', { name: 'Password', exact: true }).fill(account.password)
  await settings.getByLabel('Confirm password').fill(account.password)
  await settings.getByRole('button', { name: 'Create account' }).click()
  await settings.getByRole('heading', { name: 'Check your inbox' }).waitFor()
  return settings
}

/** Makes the account and follows the link in the mail. */
export async function signUp(yorv: Driver, service: SyncService, account = ACCOUNT): Promise<void> {
  const settings = await createAccount(yorv, account)
  service.confirm(service.mails().at(-1)!.link)
  await settings.getByRole('button', { name: "I've confirmed my email" }).click()
  await settings.getByRole('heading', { name: 'Signed in' }).waitFor()
}

export async function setVaultPassword(yorv: Driver, account = ACCOUNT): Promise<void> {
  const settings = await openSettings(yorv, 'Sync')
  await settings.getByLabel('Vault password', { exact: true }).fill(account.vaultPassword)
  await settings.getByLabel('Confirm vault password').fill(account.vaultPassword)
  await settings.getByRole('button', { name: 'Set password & connect' }).click()
}

export async function signIn(yorv: Driver, account = ACCOUNT): Promise<void> {
  const settings = await openSettings(yorv, 'Account')
  await settings.getByLabel('Email', { exact: true }).fill(account.email)
  await settings.getByRole('textbox', { name: 'Password', exact: true }).fill(account.password)
  await settings.getByRole('button', { name: 'Sign in', exact: true }).click()
  await settings.getByRole('heading', { name: 'Signed in' }).waitFor()
}

export async function unlock(yorv: Driver, account = ACCOUNT): Promise<void> {
  const settings = await openSettings(yorv, 'Sync')
  await settings.getByRole('textbox', { name: 'Encryption password' }).fill(account.vaultPassword)
  await settings.getByRole('button', { name: 'Unlock' }).click()
}
/** Connects the open folder to a cloud vault, by default a new one, and returns what the preview said. */
export async function connect(yorv: Driver, existing?: string): Promise<string> {
  const settings = await openSettings(yorv, 'Sync')
  await settings.getByRole('button', { name: existing ?? 'Preview connection', exact: true }).click()
  const preview = settings.getByTestId('foundation-connection-preview')
  const text = await preview.innerText()
  await preview.getByRole('button', { name: 'Connect and sync' }).click()
  return text
}

/** With the sync settings open. */
export const untilSynced = (yorv: Driver, within?: number) =>
  yorv.until(
    '"Synced"',
    async () => {
      const status = await yorv.page.getByTestId('foundation-sync-status').innerText()
      if (status === 'Synced') return true
      throw new Error(status)
    },
    within,
  )

/**
 * Waits for what one of these devices sends to another. Each looks for news as when its user comes back to the window,
 * which otherwise happens every 15 seconds.
 */
export function untilArrived<Answer>(
  devices: Driver[],
  what: string,
  ask: () => Promise<Answer | undefined | false>,
): Promise<Answer> {
  let next = 0
  return devices[0]!.until(
    what,
    async () => {
      if (Date.now() >= next) {
        await Promise.all(devices.map(({ page }) => page.evaluate(() => void dispatchEvent(new Event('focus')))))
        next = Date.now() + 1000
      }
      return ask()
    },
    120_000,
  )
}

/** Two devices with the same account and the same cloud vault; the second one begins without notes. */
export async function startPair(
  devices: Devices,
  notes: Record<string, string>,
  settings: Record<string, unknown> = {},
): Promise<[Driver, Driver]> {
  const [a, b] = await Promise.all([devices.start({ notes, settings }), devices.start()])
  await signUp(a, devices.service)
  await setVaultPassword(a)
  await connect(a)
  await Promise.all([untilSynced(a), signIn(b)])
  await unlock(b)
  await connect(b, 'My vault')
  await untilSynced(b)
  return [a, b]
}

/** Settles all conflicts: both texts are kept, or one that is there when others were deleted. */
export async function settleConflicts(yorv: Driver, log: string[] = []): Promise<void> {
  const settings = await openSettings(yorv, 'Sync')
  const center = settings.getByRole('button', { name: /^Conflict Center \(/ })
  const card = settings.getByTestId('foundation-conflict')
  while (await center.isVisible()) {
    await center.click()
    await card.waitFor()
    // The card is drawn anew when something has changed: what it offers is read in one step.
    const { text, canKeepBoth, kept } = await card.evaluate((element) => {
      const isDeleted = (section: Element) =>
        [...section.querySelectorAll('p, pre')].some(({ textContent }) => textContent === 'Deleted')
      return {
        text: element.textContent!,
        canKeepBoth: [...element.querySelectorAll('button')].some(({ textContent }) => textContent === 'Keep both'),
        kept: [...element.querySelectorAll('section')].findIndex((section) => !isDeleted(section)),
      }
    })
    log.push(`conflict in ${yorv.vault}: ${text.replace(/~+/g, '~')}`)
    if (canKeepBoth) await card.getByRole('button', { name: 'Keep both' }).click()
    else {
      const version = card.locator('section').nth(Math.max(kept, 0))
      if (!(await version.isVisible())) await card.getByText('Other preserved versions').click()
      const preview = version.getByRole('button', { name: 'Preview this version' })
      if (await preview.isVisible()) await preview.click()
      await version.getByRole('button', { name: 'Use this version' }).click()
    }
    // The next one may stand in its place. The number of conflicts follows a moment later.
    await yorv.until('the choice', async () => (await card.allTextContents())[0] !== text)
    await yorv.until('the number', () => settings.getByRole('button', { name: 'Conflict Center' }).isEnabled())
  }
}

/** In the build with the blob engine: goes on from the vault password to the end of the first sync. */
export async function confirmConnection({ page }: Driver, accept: string): Promise<void> {
  const field = (label: string) => page.getByLabel(label, { exact: true })
  await field('Vault password').fill(ACCOUNT.vaultPassword)
  if (await field('Confirm vault password').isVisible())
    await field('Confirm vault password').fill(ACCOUNT.vaultPassword)
  await page.getByRole('button', { name: /^(Set password|Unlock) & connect$/ }).click()
  await page.getByRole('button', { name: accept }).click()
  const result = page.getByText('Sync is now on')
  await result.waitFor()
  await page.getByRole('button', { name: 'Done', exact: true }).click()
  // A power cut before that would bring it back at the next start.
  await result.waitFor({ state: 'hidden' })
}

/** Two devices of the build with the blob engine on one cloud vault; the second one begins without notes. */
export async function startBlobPair(devices: Devices, notes: DriverOptions['notes']): Promise<[Driver, Driver]> {
  const isBlobBuild = true
  const [a, b] = await Promise.all([devices.start({ isBlobBuild, notes }), devices.start({ isBlobBuild })])
  await connectBlobDevices([a, b], devices.service)
  return [a, b]
}

/** The first one makes the account and the cloud vault; the folders of the others are empty. */
export async function connectBlobDevices([first, ...others]: Driver[], service: SyncService): Promise<void> {
  await signUp(first!, service)
  const settings = await openSettings(first!, 'Sync')
  await settings.getByRole('button', { name: 'Sync this vault' }).click()
  await confirmConnection(first!, 'Upload these files')
  // Not before: who signs in before there is a vault password has to sign in again.
  await Promise.all(others.map((device) => signIn(device)))
  for (const device of others) {
    const own = await openSettings(device, 'Sync')
    await own.getByRole('button', { name: 'Connect vault' }).click()
    await confirmConnection(device, 'Download into this empty folder')
  }
}

const KEEP = /^(Keep what is there|Resume and reconcile|Restore locally|Keep locally and restore to cloud)$/

/** In the build with the blob engine: ends what waits for the user, and keeps all files. Returns what it chose. */
export async function keepAll(yorv: Driver): Promise<string[]> {
  const settings = await openSettings(yorv, 'Sync')
  const choices = settings.getByRole('button', { name: KEEP, disabled: false })
  const chosen: string[] = []
  for (const choice of await choices.all()) {
    // The choice may have disappeared or be running already.
    const name = await choice.innerText({ timeout: 500 }).catch(() => '')
    const isDone = await choice.click({ timeout: 500 }).then(
      () => true,
      () => false,
    )
    if (isDone) chosen.push(name)
  }
  return chosen
}

export async function openVersionHistory({ page }: Driver): Promise<Locator> {
  await page.getByRole('button', { name: 'View options' }).click()
  await page.getByRole('menuitem', { name: 'Version History' }).click()
  return page.getByRole('dialog', { name: 'Version History' })
}
