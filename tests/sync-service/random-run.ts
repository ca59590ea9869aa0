import { mkdirSync, readdirSync, readFileSync, renameSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import type { Driver } from '../driver.ts'
import { seededRandom } from './faults.ts'
import { changeLetterCase, spelledName } from './letter-case.ts'

/** Long enough to show if a file was cut off. */
const FILLER = '~'.repeat(300)
const LINE = /^(w\d+) ~{300} end$/
const SERVICE = 'https://127.0.0.1:*/**'
const isNote = (path: string) => path.endsWith('.md')

/** The notes of a device by their path, hidden folders left out. */
export function notesOf({ vault }: Driver): Map<string, string> {
  const notes = new Map<string, string>()
  const read = (folder: string) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (entry.name.startsWith('.')) continue
      const path = join(folder, entry.name)
      // What is moved away meanwhile is found at its new place, or the next time.
      try {
        if (entry.isDirectory()) read(path)
        else if (isNote(path)) notes.set(relative(vault, path), readFileSync(path, 'utf8'))
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      }
    }
  }
  read(vault)
  return notes
}

const wordsIn = (text: string) => text.split('\n').flatMap((line) => LINE.exec(line)?.[1] ?? [])
const isWhole = (text: string) =>
  text.endsWith('\n') && text.split('\n').every((line) => line === '' || line.startsWith('# ') || LINE.test(line))

/** Disconnects only the service, since the page needs the network for the program itself. */
export async function setPageOnline({ page }: Driver, isOnline: boolean): Promise<void> {
  await (isOnline ? page.unroute(SERVICE) : page.route(SERVICE, (route) => route.abort('internetdisconnected')))
}

/**
 * Changes the notes of several devices at random, from outside and through the program, while devices lose their
 * network or their power. The same seed gives the same steps, as far as the devices hold the same notes.
 */
export function randomRun(devices: Driver[], seed: number, setOnline = setPageOnline) {
  const random = seededRandom(seed)
  const below = (count: number) => Math.floor(random() * count)
  const one = <Item>(items: readonly Item[]): Item | undefined => items[below(items.length)]
  /** Every word that was written, and whether a device has deleted a file that held it. */
  const words = new Map<string, { isDeleted: boolean }>()
  const isRunning = new Map(devices.map((device) => [device, true]))
  const nameOf = (device: Driver) => 'ABC'[devices.indexOf(device)]
  const seen = new Map<string, string>()
  const log: string[] = []
  const cut: string[] = []
  let count = 0

  const newLine = () => {
    const word = `w${++count}`
    words.set(word, { isDeleted: false })
    return `${word} ${FILLER} end`
  }
  /** In one step, as careful programs do, and as if it were done an hour ago: it needs no rest before it is sent. */
  function put(device: Driver, path: string, text: string, before?: string) {
    const aside = join(device.folder, 'aside')
    writeFileSync(aside, text)
    const earlier = Date.now() / 1000 - 3600 + count
    utimesSync(aside, earlier, earlier)
    const target = join(device.vault, path)
    mkdirSync(dirname(target), { recursive: true })
    // What the program has written meanwhile must not be lost by this test.
    if (before !== undefined && readFileSync(target, 'utf8') !== before) return false
    renameSync(aside, target)
    return true
  }
  const foldersOf = (paths: string[]) => [...new Set(paths.map(dirname))].filter((folder) => folder !== '.')

  const steps = {
    create(device: Driver) {
      const folder = one(['', 'Garden/', 'Garden/Beds/', 'Work/'])!
      const path = spelledName(device.vault, `${folder}Note ${count + 1}.md`)
      put(device, path, `# Note\n\n${newLine()}\n`)
      return path
    },
    edit(device: Driver) {
      const [path, text] = one([...notesOf(device)]) ?? []
      if (!path || text === undefined) return
      const lines = text.split('\n')
      lines.splice(2 + below(Math.max(1, lines.length - 2)), 0, newLine(), '')
      if (put(device, path, `${lines.join('\n').trimEnd()}\n`, text)) return `${path} + w${count}`
      words.delete(`w${count}`)
      return
    },
    rename(device: Driver) {
      const path = one([...notesOf(device).keys()])
      if (!path) return
      const next = join(dirname(path), `Renamed ${++count}.md`)
      renameSync(join(device.vault, path), join(device.vault, next))
      return `${path} → ${next}`
    },
    async renameInProgram(device: Driver) {
      const path = one([...notesOf(device).keys()])
      if (!path || !isRunning.get(device)) return
      const name = `Titled ${++count}.md`
      const answer = await device.page.evaluate(([from, to]) => window.appBridge!.renameFile(from, to), [
        join(device.vault, path),
        name,
      ] as const)
      return `${path} → ${name}: ${answer.success}`
    },
    moveFolder(device: Driver) {
      const folder = one(foldersOf([...notesOf(device).keys()]))
      if (!folder) return
      const next = `Moved ${++count}`
      renameSync(join(device.vault, folder), join(device.vault, next))
      return `${folder} → ${next}`
    },
    changeCase(device: Driver) {
      const path = one([...notesOf(device).keys()])
      return path && `${path} → ${changeLetterCase(device.vault, path, below(3))}`
    },
    delete(device: Driver) {
      const path = one([...notesOf(device).keys()])
      if (!path) return
      const bin = join(device.folder, 'deleted')
      renameSync(join(device.vault, path), bin)
      const deleted = wordsIn(readFileSync(bin, 'utf8'))
      for (const word of deleted) words.get(word)!.isDeleted = true
      return `${path} with ${deleted.join()}`
    },
    async offline(device: Driver) {
      if (!isRunning.get(device)) return
      await setOnline(device, false)
      return ''
    },
    async online(device: Driver) {
      if (!isRunning.get(device)) return
      await setOnline(device, true)
      return ''
    },
    async power(device: Driver) {
      const running = isRunning.get(device)!
      isRunning.set(device, !running)
      await (running ? device.kill() : device.launch())
      return running ? 'off' : 'on'
    },
  }
  type Step = keyof typeof steps
  const chances: Record<Step, number> = {
    edit: 40,
    create: 14,
    rename: 8,
    renameInProgram: 8,
    moveFolder: 4,
    changeCase: 6,
    delete: 8,
    offline: 6,
    online: 8,
    power: 4,
  }
  const bag = (Object.keys(chances) as Step[]).flatMap((step) => Array.from({ length: chances[step] }, () => step))

  return {
    log,
    isRunning: (device: Driver) => isRunning.get(device)!,
    /** Files that were seen with a part of their text. */
    cut,
    async step() {
      const device = one(devices)!
      const step = one(bag)!
      const what = await (async () => steps[step](device))().catch((error: NodeJS.ErrnoException) => {
        // The program has moved the file meanwhile.
        if (error.code !== 'ENOENT') throw error
      })
      if (what !== undefined) log.push(`${log.length} ${nameOf(device)} ${step} ${what}`)
      return Math.floor(random() * 400)
    },
    look() {
      for (const device of devices) {
        const name = nameOf(device)
        for (const [path, text] of notesOf(device)) {
          if (!isWhole(text)) cut.push(`${name} ${path}: ${JSON.stringify(text.slice(-80))}`)
          for (const word of wordsIn(text)) seen.set(`${name} ${word}`, `${path} after step ${log.length}`)
        }
      }
    },
    /** Waits until all devices run and have their network again. */
    async recover() {
      const recovered = devices.map(async (device) => {
        if (!isRunning.get(device)) await steps.power(device)
        await steps.online(device)
      })
      await Promise.all(recovered)
    },
    /** Words that no file holds any more, though no device has deleted them. */
    lostWords() {
      const found = new Set([...notesOf(devices[0]!).values()].flatMap(wordsIn))
      return [...words].flatMap(([word, { isDeleted }]) => {
        if (isDeleted || found.has(word)) return []
        return `${word}, last seen ${devices.map((device) => `${nameOf(device)}: ${seen.get(`${nameOf(device)} ${word}`)}`)}`
      })
    },
  }
}
