import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { keysOf } from './frames.js'

const KEYS = 60

export async function timed(work) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** A running program with its window, and what the bench of sync measures on it. */
export async function startMeasured(devices, options) {
  const file = join(mkdtempSync(join(tmpdir(), 'bench-')), 'blocks')
  writeFileSync(file, '')
  const preload = pathToFileURL(join(import.meta.dirname, 'measure-blocks.js'))
  const environment = { NODE_OPTIONS: `--import ${preload}`, BENCH_BLOCKS: file }
  const device = await devices.start({ ...options, environment })
  let seen = 0

  /** How long the main process was busy without a pause, at most, since the last question. */
  function longestBlock() {
    const blocks = readFileSync(file, 'utf8').split('\n').slice(0, -1).map(Number)
    const longest = Math.max(0, ...blocks.slice(seen))
    seen = blocks.length
    return longest
  }

  /** By the main process, from files as well as from its connections. */
  const bytesRead = () => Number(/rchar: (\d+)/.exec(readFileSync(`/proc/${device.processId}/io`, 'utf8'))[1])

  /** Key to frame, how long the note's file waits for the last key, and the main process meanwhile. */
  async function typing(note) {
    await device.openNote(note, 'bench')
    const expected = 'x'.repeat(KEYS)
    await device.press('Control+End', 'Enter')
    longestBlock()
    let last
    const keys = await keysOf(device.page, async () => {
      for (let key = 0; key < KEYS; key++) {
        await device.page.keyboard.press('x')
        last = performance.now()
        await delay(80)
      }
    })
    await device.until('the saved note', async () => (await device.read(`${note}.md`)).includes(expected))
    const saved = performance.now() - last
    const [median, slowest, block] = [keys[keys.length >> 1], keys.at(-1), longestBlock()].map(Math.round)
    return `a key is painted in ${median} ms, the slowest in ${slowest} ms; saved ${(saved / 1000).toFixed(1)} s after the last one; the main process is blocked for at most ${block} ms`
  }

  return { device, longestBlock, bytesRead, typing }
}
