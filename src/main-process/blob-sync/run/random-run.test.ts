import { existsSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { foldPathText } from '#shared/paths/index.ts'
import { TransportError } from '#shared/sync/service/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { conflictStore } from '../conflicts/index.ts'
import { bindingControls } from '../control/binding-controls.ts'
import { VAULT_CONNECTIONS_KEY, withRenameIntent } from '../index.ts'
import { protectionReplacementIntents } from '../protection-replacements.ts'
import { deletionDecisionStore } from './deletion-decisions.ts'
import { createMemoryVault } from './fixtures/memory-vault.ts'
import { createSyncDevice } from './fixtures/sync-device.ts'

vi.setConfig({ testTimeout: 60_000 })

/** SEEDS, such as "4,12" or "1-200", and STEPS choose and lengthen the runs. */
const seeds = (process.env['SEEDS'] ?? '1-12').split(',').flatMap((range) => {
  const [first, last = first] = range.split('-').map(Number)
  return Array.from({ length: last! - first! + 1 }, (_, index) => first! + index)
})
const steps = Number(process.env['STEPS'] ?? 60)

function createRandom(state: number) {
  const next = () => {
    state = (state + 0x6d2b79f5) | 0
    let value = Math.imul(state ^ (state >>> 15), 1 | state)
    value = (value + Math.imul(value ^ (value >>> 7), 61 | value)) ^ value
    return ((value ^ (value >>> 14)) >>> 0) / 4294967296
  }
  return { below: (limit: number) => Math.floor(next() * limit), chance: (share: number) => next() < share }
}

test.each(seeds)('devices that change files at random end equal, with every word (seed %i)', async (seed) => {
  const random = createRandom(seed)
  const pick = <Item>(items: readonly Item[]): Item => items[random.below(items.length)]!
  const cloud = createMemoryVault()
  const devices = [0, 1, 2].map(() => createSyncDevice(cloud.client, tempFolder(), tempFolder()))
  /** Words that somebody deleted with their file. */
  const gone = new Set<string>()
  let words = 0
  const log: string[] = []
  /** The devices that leave out the folder "One". */
  const excluding = new Set<(typeof devices)[number]>()
  const bindingOf = ({ vaultDir }: (typeof devices)[number]) => ({ localVaultPath: vaultDir, remoteVaultId: 'cloud' })

  async function sync(device: (typeof devices)[number], isAnswering = false) {
    const binding = bindingOf(device)
    if (isAnswering) {
      for (const { direction, logicalPath } of await deletionDecisionStore.listRows(device.db, binding)) {
        const keep = direction === 'local-to-cloud' ? 'restore-locally' : 'keep-locally-and-restore-cloud'
        await deletionDecisionStore.requestResolution(device.db, binding, direction, keep, [logicalPath])
      }
    }
    return device.sync({ excludedFolders: excluding.has(device) ? ['One'] : [] })
  }

  async function chooseVersion(device: (typeof devices)[number]) {
    const files = createRootFileAccess(device.vaultDir)
    const [conflict] = await conflictStore.listReviewable(device.db, files, bindingOf(device))
    if (!conflict) return
    const choice = pick(['mine', 'theirs', 'both'] as const)
    log.push(`${devices.indexOf(device)} keeps ${choice} of ${conflict.originalPath}`)
    const texts = [conflict.originalPath, conflict.conflictCopyPath].map((path) => device.read(path)!)
    if (choice !== 'both') for (const lost of texts.join().match(/word\d+x/g) ?? []) gone.add(lost)
    const store = [device.db, files, bindingOf(device), conflict.id] as const
    const { versions } = await conflictStore.detail(...store)
    await conflictStore.resolve(...store, choice, versions).catch((error: Error) => {
      // The file has not been synced since the folder was connected again.
      if (!error.message.includes('sync identity is missing')) throw error
    })
  }

  /** What the user does in the settings of sync. */
  async function changeSettings(device: (typeof devices)[number]) {
    const action = pick(['connects again', 'excludes', 'chooses'])
    log.push(`${devices.indexOf(device)} ${action}`)
    if (action === 'chooses') await chooseVersion(device)
    else if (action === 'connects again') await bindingControls.cleanupRemoteMetadata(device.db, 'cloud')
    else if (!excluding.delete(device)) excluding.add(device)
  }

  const hasName = (device: (typeof devices)[number], name: string) =>
    device.files().some((path) => foldPathText(path) === foldPathText(name))

  const isOtherSpelling = (device: (typeof devices)[number], file: string, name: string) =>
    foldPathText(file) === foldPathText(name) && !device.files().includes(name)

  /** Renames files whose names differ only in letter case, as sync asks the user to do. */
  function renameDoubles(device: (typeof devices)[number]): void {
    const seen = new Set<string>()
    for (const path of device.files()) {
      if (seen.has(foldPathText(path))) device.rename(path, path.replace('.md', ` ${log.push(`renamed ${path}`)}.md`))
      seen.add(foldPathText(path))
    }
  }

  /** In the program, or a folder, or behind its back. */
  async function rename(device: (typeof devices)[number], file: string, name: string) {
    const folder = /^\/[^/]+(?=\/)/.exec(file)?.[0]
    const otherCase = folder === '/One' ? '/ONE' : '/One'
    const isCaseChange = /^.one$/i.test(folder ?? '') && !existsSync(device.vaultDir + otherCase) && random.chance(0.5)
    const folderName = isCaseChange ? otherCase : `/Moved${words}-${log.length}`
    const [from, to] = folder && random.chance(0.3) ? [folder, folderName] : [file, name]
    const move = async () => device.rename(from, to)
    if (random.chance(0.3)) return move()
    const isFolder = async () => from === folder
    const { vaultDir: vault } = device
    return withRenameIntent(device.db, { vault, from: vault + from, to: vault + to, isFolder }, move)
  }
  for (const { db, vaultDir } of devices)
    await db.run('INSERT INTO preferences VALUES (?, ?)', [
      VAULT_CONNECTIONS_KEY,
      JSON.stringify({ [vaultDir]: 'cloud' }),
    ])

  /** Returns false if this step isn't a change by the user. */
  async function change(device: (typeof devices)[number], action: number): Promise<boolean> {
    const files = device.files().filter((path) => !path.includes('/.'))
    const file = files.length > 0 ? pick(files) : null
    const name = `${pick(['', '/One', '/Two'])}/${pick(['plan', 'daily', 'idea', 'list', 'Plan', 'Idea'])}.md`
    log.push(`${devices.indexOf(device)} ${action} ${file} ${name} word${words}x`)
    if (action < 2 && !hasName(device, name)) device.write(name, `first\nsecond\nword${words++}x\n`)
    else if (action < 4 && file) {
      const lines = device.read(file)!.split('\n')
      lines.splice(random.below(lines.length), 0, `word${words++}x`)
      device.write(file, lines.join('\n'))
    } else if (action === 4 && file && (!hasName(device, name) || isOtherSpelling(device, file, name)))
      await rename(device, file, name)
    else if (action === 5 && file) {
      for (const deleted of device.read(file)!.match(/word\d+x/g) ?? []) gone.add(deleted)
      device.remove(file)
    } else if (action === 6 && file && !file.endsWith('.yorv-lock') && !hasName(device, `${file}.yorv-lock`)) {
      device.write(`${file}.yorv-lock`, device.read(file)!)
      device.remove(file)
      const replacement = { createdPaths: [`${file}.yorv-lock`], deletedPaths: [file] }
      await protectionReplacementIntents.add(device.db, 'cloud', replacement)
    } else return false
    return true
  }

  for (let step = 0; step < steps; step++) {
    const device = pick(devices)
    if (random.chance(0.08)) await changeSettings(device)
    if (await change(device, random.below(10))) continue
    // The user goes on during the run, and the line may break at any request.
    cloud.onRequest = async () => {
      if (random.chance(0.1)) await change(device, random.below(7))
      if (random.chance(0.05)) throw new TransportError('cut off', 'network')
    }
    cloud.loseNextUploadAnswer = random.chance(0.3)
    await sync(device, random.chance(0.3)).catch((error: unknown) => {
      if (!(error instanceof TransportError)) throw error
    })
  }
  excluding.clear()
  cloud.onRequest = async () => {}
  cloud.loseNextUploadAnswer = false
  const failures: unknown[] = []
  for (let round = 0; round < 8; round++) {
    failures.length = 0
    for (const device of devices) {
      renameDoubles(device)
      const { pull, push, deletionDecisions } = await sync(device, true)
      failures.push({ pull: pull.failed, push: push.failed, deletionDecisions })
    }
  }
  const contents = devices.map((device) => Object.fromEntries(device.files().map((path) => [path, device.read(path)])))
  const state = JSON.stringify({ failures, contents, log }, null, 1)
  expect(contents[1], state).toEqual(contents[0])
  expect(contents[2], state).toEqual(contents[0])
  const text = Object.values(contents[0]!).join('\n')
  const missing = Array.from({ length: words }, (_, index) => `word${index}x`).filter(
    (word) => !text.includes(word) && !gone.has(word),
  )
  expect(missing, state).toEqual([])
  expect(cloud.live(), state).toHaveLength(Object.keys(contents[0]!).length)
  for (const { db } of devices) expect(await db.query('SELECT * FROM sync_queue'), state).toEqual([])
})
