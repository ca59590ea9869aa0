// The first sync of a vault, up from one device and down to another, beside a plain script that encrypts the same notes
// and sends them one after another; a pass without changes; and typing during the first sync and without it. All of it
// for both engines. node scripts/bench/sync.js [notes] [live|blob]
import { createCipheriv, randomBytes } from 'node:crypto'
import { readdirSync, readFileSync, statSync, utimesSync } from 'node:fs'
import { Agent } from 'node:https'
import { join, relative } from 'node:path'
import { makeVault } from './make-vault.js'
import { startMeasured, timed } from './measured-device.js'
import { load } from './program.js'
import { engines } from './sync-engines.js'

const given = process.argv.slice(2)
const count = Number(given.find((text) => Number(text)) ?? 2000)
const names = Object.keys(engines).filter((name) => !given.some((text) => text in engines) || given.includes(name))

const { startDevices } = await load('/tests/sync-service/devices.ts')
const { plainClient } = await load('/tests/sync-service/plain-client.ts')
const { startSyncService } = await load('/tests/sync-service/service.ts')
const { openSettings, signIn, signUp } = await load('/tests/sync-service/sync-steps.ts')
const { tempFolder } = await load('/tests/temp-folder.ts')

const seconds = (milliseconds) => `${(milliseconds / 1000).toFixed(1)} s`
const say = (what, result) => console.log(`${what}: ${result}`)

const LONGEST_SAVE = 500
let isTooSlow = false

function encrypt(key, path) {
  const nonce = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  return Buffer.concat([nonce, cipher.update(readFileSync(path)), cipher.final(), cipher.getAuthTag()])
}

/** A script that does nothing but encrypt and send, over one connection. */
async function plainUpload({ plainSender }, folder, paths) {
  const service = await startSyncService(join(tempFolder(), 'plain'))
  const send = await plainSender(plainClient(() => service, new Agent({ keepAlive: true, maxSockets: 1 })))
  const key = randomBytes(32)
  const took = await timed(async () => {
    for (const path of paths) await send(relative(folder, path), encrypt(key, path))
  })
  await service.stop()
  return took
}

async function measure(engine) {
  const devices = await startDevices()
  const { service } = devices
  try {
    const a = await startMeasured(devices, engine.options)
    const paths = makeVault(a.device.vault, count)
    // Gives the files an old date, so that sync doesn't wait for them to settle.
    for (const path of paths) utimesSync(path, new Date(Date.now() - 3_600_000), new Date(Date.now() - 3_600_000))
    const bytes = paths.reduce((sum, path) => sum + statSync(path).size, 0)
    const b = await startMeasured(devices, {
      ...engine.options,
      notes: { 'Here.md': 'bench\n', 'There.md': 'bench\n' },
    })
    say('Typing without sync', await b.typing('Here'))

    await signUp(a.device, service)
    a.bytesRead()
    await engine.connect(a.device, true)
    a.longestBlock()
    let up
    const wait = await a.longestWait(async () => {
      up = await timed(() => engine.untilSynced(a.device))
    })
    const pauses = (engine.pause ?? 0) * (count - 1)
    say('First sync, up', `${seconds(up)}${pauses ? `, ${seconds(up - pauses)} without its pauses` : ''}`)
    say('The main process meanwhile', `blocked for at most ${Math.round(a.longestBlock())} ms`)
    say('The longest wait of a save meanwhile', `${Math.round(wait)} ms (at most ${LONGEST_SAVE})`)
    if (wait > LONGEST_SAVE) isTooSlow = true
    const plain = await plainUpload(engine, a.device.vault, paths)
    say('A plain script', `${seconds(plain)}, ${((up - pauses) / plain).toFixed(1)} times as fast`)

    // The first one is followed by the weekly backup, which reads everything.
    await engine.idlePass(a.device)
    const backups = join(a.device.vault, '.yorv/backups')
    await a.device.until('the backup', async () => readdirSync(backups).some((name) => !name.endsWith('.partial')))
    const requests = service.requests().length
    const before = a.bytesRead() / bytes
    const idle = await engine.idlePass(a.device)
    const read = a.bytesRead()
    const sent = service.requests().slice(requests)
    const asked = sent.filter(({ method }) => method !== 'OPTIONS').length
    say('A pass without changes', `${Math.round(idle)} ms, ${asked} requests, ${read} bytes of notes read`)
    say('Since the connection began', `each note was opened ${before.toFixed(1)} times, for the index, too`)

    await signIn(b.device)
    await engine.connect(b.device, false)
    let during
    const down = await timed(async () => {
      await engine.untilConnected(b.device)
      during = await b.typing('There')
      await openSettings(b.device, 'Sync')
      await engine.untilSynced(b.device)
    })
    say('First sync, down', seconds(down))
    say('Typing meanwhile', during)
  } finally {
    await devices.close()
  }
}

for (const name of names) {
  console.log(`\nThe ${name} engine, ${count.toLocaleString('en')} notes`)
  await measure(engines[name])
}
process.exit(isTooSlow ? 1 : 0)
