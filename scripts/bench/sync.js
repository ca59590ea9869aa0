// The first sync of a vault, up from one device and down to another, beside a plain script that encrypts the same notes
// and sends them one after another; then an idle pass, and typing while notes come in. node scripts/bench/sync.js [notes]
import { createCipheriv, randomBytes, randomUUID } from 'node:crypto'
import { readFileSync, utimesSync } from 'node:fs'
import { join, relative } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { framesOf } from './frames.js'
import { makeVault } from './make-vault.js'
import { load } from './program.js'

const [count = 2000] = process.argv.slice(2).map(Number)
const LONGEST = 1_800_000
const KEYS = 60

const { startDevices } = await load('/tests/sync-service/devices.ts')
const { plainClient } = await load('/tests/sync-service/plain-client.ts')
const { startSyncService } = await load('/tests/sync-service/service.ts')
const { tempFolder } = await load('/tests/temp-folder.ts')
const steps = await load('/tests/sync-service/sync-steps.ts')

const seconds = (milliseconds) => `${(milliseconds / 1000).toFixed(1)} s`
async function timed(work) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

const devices = await startDevices()
const { service } = devices

/** Key to frame, and how long the note's file waits for what was typed. */
async function typing(device, name) {
  await steps.closeSettings(device)
  const before = await device.read(`${name}.md`)
  await device.runCommand('Open')
  await device.press('Escape')
  await device.openNote(name, 'bench')
  const frames = await framesOf(device.page, async () => {
    for (let key = 0; key < KEYS; key++) {
      await device.page.keyboard.press('x')
      await delay(80)
    }
  })
  const saved = await timed(() =>
    device.until('the saved note', async () => (await device.read(`${name}.md`)) !== before, 120_000),
  )
  return `slowest frame ${Math.round(frames.at(-1))} ms, median ${Math.round(frames[frames.length >> 1])} ms, saved ${Math.round(saved)} ms after the last key`
}

try {
  const a = await devices.start({ notes: { 'Typed.md': 'bench\n' } })
  const paths = makeVault(a.vault, count)
  // They have rested.
  for (const path of paths) utimesSync(path, new Date(Date.now() - 3_600_000), new Date(Date.now() - 3_600_000))
  const b = await devices.start({ notes: { 'Here.md': 'bench\n' } })
  console.log(`On the second device, before any sync: ${await typing(b, 'Here')}`)

  await steps.signUp(a, service)
  await steps.setVaultPassword(a)
  const up = await timed(async () => {
    await steps.connect(a)
    await steps.untilSynced(a, LONGEST)
  })
  await steps.signIn(b)
  await steps.unlock(b)
  let during
  const down = await timed(async () => {
    await steps.connect(b, 'My vault')
    during = await typing(b, 'Here')
    await steps.openSettings(b, 'Sync')
    await steps.untilSynced(b, LONGEST)
  })

  const plain = await startSyncService(join(tempFolder(), 'plain'))
  const alone = await timed(async () => {
    const client = plainClient(() => plain)
    const vault = await client.newVault(await client.newAccount())
    const key = randomBytes(32)
    for (const path of paths) {
      const nonce = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key, nonce)
      const content = Buffer.concat([nonce, cipher.update(readFileSync(path)), cipher.final(), cipher.getAuthTag()])
      await vault.put(randomUUID(), 0, relative(a.vault, path), content)
    }
  })
  await plain.stop()

  console.log(`${count.toLocaleString('en')} notes up: ${seconds(up)}, down: ${seconds(down)}`)
  console.log(`A plain script sends them in ${seconds(alone)}, ${(up / alone).toFixed(1)} times as fast`)
  console.log(`While they came in: ${during}`)

  const requestsIn = async (work) => {
    const before = service.requests().length
    const took = await timed(work)
    const sent = service.requests().slice(before)
    return { took, sent: sent.filter(({ method }) => method !== 'OPTIONS') }
  }
  const settings = await steps.openSettings(a, 'Sync')
  const forced = await requestsIn(async () => {
    await settings.getByRole('button', { name: 'Sync now' }).click()
    await delay(50)
    await steps.untilSynced(a)
  })
  console.log(`"Sync now" without changes: ${Math.round(forced.took)} ms, ${forced.sent.length} requests`)
  const minute = await requestsIn(() => delay(60_000))
  console.log(`An idle minute of both devices: ${minute.sent.length} requests`)
} finally {
  await devices.close()
}
process.exit()
