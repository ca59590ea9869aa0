// What a user does to sync a folder, and what a plain script sends in its place: for both engines.
import { randomUUID } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { load } from './program.js'

const { random } = await load('/tests/sync-service/plain-client.ts')
const steps = await load('/tests/sync-service/sync-steps.ts')

/** What waits for the user would wait for ever. */
async function untilStatus(page, wanted) {
  for (;;) {
    const text = await page.getByTestId('foundation-sync-status').innerText()
    if (wanted.test(text)) return
    if (/conflict|attention|again|full/i.test(text)) throw new Error(`Sync has stopped: ${text}`)
    await delay(50)
  }
}

/** The live engine, which runs in the window. */
const live = {
  async connect(device, isFirst) {
    if (isFirst) await steps.setVaultPassword(device)
    else await steps.unlock(device)
    await steps.connect(device, isFirst ? undefined : 'My vault')
  },
  /**
   * Waits until the device is connected. An earlier edit would stop the connection, and the user would have to compare
   * again.
   */
  async untilConnected({ page }) {
    await untilStatus(page, /^(Syncing|Changes pending|Synced)/)
    await page.keyboard.press('Escape')
  },
  /** With the sync settings open. */
  untilSynced: ({ page }) => untilStatus(page, /^Synced/),
  /** The next one that the window starts by itself, until it has nothing more to ask the main process. */
  idlePass: ({ page }) =>
    page.evaluate(
      () =>
        new Promise((resolve) => {
          const { send } = WebSocket.prototype
          let first
          let last
          WebSocket.prototype.send = function (data) {
            if (String(data).includes('foundation')) {
              last = performance.now()
              first ??= last
            }
            return send.call(this, data)
          }
          const watch = setInterval(() => {
            if (!first || performance.now() - last < 1500) return
            clearInterval(watch)
            WebSocket.prototype.send = send
            resolve(last - first)
          }, 50)
        }),
    ),
  async plainSender(client) {
    const vault = await client.newVault(await client.newAccount())
    return (path, content) => vault.put(randomUUID(), 0, path, content)
  },
}

/** The engine that keeps a blob for each file and runs in the main process. */
const blob = {
  options: { isBlobBuild: true },
  /** Between two files of a first upload, by design. */
  pause: 125,
  async connect(device, isFirst) {
    const { page } = device
    const settings = await steps.openSettings(device, 'Sync')
    await settings.getByRole('button', { name: isFirst ? 'Sync this vault' : 'Connect vault' }).click()
    const { vaultPassword } = steps.ACCOUNT
    await page.getByLabel('Vault password', { exact: true }).fill(vaultPassword)
    if (isFirst) await page.getByLabel('Confirm vault password', { exact: true }).fill(vaultPassword)
    await page.getByRole('button', { name: isFirst ? 'Set password & connect' : 'Unlock & connect' }).click()
    await page.getByRole('button', { name: isFirst ? 'Upload these files' : 'Merge and keep all files' }).click()
  },
  /** The connection's dialogs go with the page; the main process goes on. */
  untilConnected: (device) => device.reload(),
  async untilSynced({ page }) {
    const done = page.getByRole('button', { name: 'Done', exact: true })
    const stopped = page.getByRole('heading', { name: /Review required|needs recovery/ })
    await done.or(stopped).waitFor({ timeout: 0 })
    if (await stopped.isVisible())
      throw new Error(`Sync has stopped: ${await page.getByRole('dialog').last().innerText()}`)
    await done.click()
  },
  async idlePass(device) {
    const settings = await steps.openSettings(device, 'Sync')
    const lastRun = () => device.page.evaluate(() => window.appBridge.syncGetRunStatus())
    const before = (await lastRun())?.runId
    // The button works once a minute.
    await settings.getByRole('button', { name: 'Sync now' }).click({ timeout: 120_000 })
    const run = await device.until('the run', async () => {
      const found = await lastRun()
      return found?.completedAt && found.runId !== before && found
    })
    return run.completedAt - run.startedAt
  },
  async plainSender(client) {
    const { token } = await client.newAccount()
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
    const send = (method, path, body) => client.send(method, `/api/${path}`, headers, JSON.stringify(body))
    const vault = (await send('POST', 'vaults', { name: 'Notes' })).body.id
    return (_path, content) =>
      send('PUT', `blobs/${randomUUID()}`, {
        ciphertextB64: content.toString('base64'),
        encryptedMetadataB64: random(200),
        prevVersion: 0,
        vaultId: vault,
      })
  },
}

export const engines = { live, blob }
