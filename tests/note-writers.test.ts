import { closeSync, openSync, writeSync } from 'node:fs'
import { readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'
import { moduleForPage } from './module-for-page.ts'

let yorv: Driver
afterEach(() => yorv?.close())

async function open(name: string, words: string) {
  await yorv.openNote(name, words)
  await yorv.press('Control+Home')
}

test('a note in another encoding is shown, and neither a key nor a save changes a byte of it', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'plan\n' } })
  const latin = Buffer.from('Caf\xe9 cr\xe8me\n', 'latin1')
  await yorv.write('Menu.md', latin)
  const { page } = yorv
  await yorv.openNote('Menu', 'Café crème')
  await page.getByText('not UTF-8').waitFor()
  await yorv.type('lost')
  await yorv.press('Control+s')
  await page.waitForTimeout(1500)
  expect(await yorv.readBytes('Menu.md')).toEqual(latin)
})

test('no door for files replaces a note', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n', 'Other.md': 'other\n', 'data.json': '1' } })
  const answers = await yorv.page.evaluate(async (vault) => {
    const { runtimeFsWriteFile: write, runtimeFsCopyFile: copy } = window.appBridge!
    const codeOf = (work: Promise<unknown>) => work.then(String, ({ code }) => code)
    return [
      await codeOf(write(`${vault}/Plan.md`, 'lost')),
      await codeOf(copy(`${vault}/Other.md`, `${vault}/Plan.md`)),
      await codeOf(write(`${vault}/data.json`, '2')),
    ]
  }, yorv.vault)
  expect(answers).toEqual(['EEXIST', 'EEXIST', 'undefined'])
  expect([await yorv.read('Plan.md'), await yorv.read('data.json')]).toEqual(['old\n', '2'])
})

test('who types without a pause is saved all the same', async () => {
  // This is longer than a busy machine delays the next key.
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n' }, settings: { 'editor.autoSaveDelay': 4000 } })
  await open('Plan', 'old')
  await yorv.until('a save between two keys', async () => {
    await yorv.page.keyboard.type('word ', { delay: 40 })
    return (await yorv.read('Plan.md')).includes('word word')
  })
})

test('typing over several lines keeps the hidden marks behind them', async () => {
  yorv = await Driver.start({ notes: { 'Trip.md': '# Trip\n\nWe take the _slow_ road.\n' } })
  await yorv.openNote('Trip', 'road')
  await yorv.press('Control+Home', 'End', 'Shift+ArrowDown', 'Shift+ArrowDown', 'Shift+End')
  await yorv.press(...Array.from({ length: 13 }, () => 'Shift+ArrowLeft'))
  await yorv.type('s')
  await yorv.untilSaved('Trip.md', '# Trips _slow_ road.\n')
})

test('what another program wrote while the user typed is kept as a copy', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n' }, settings: { 'editor.autoSaveDelay': 0 } })
  const { page } = yorv
  await open('Plan', 'old')
  await yorv.type('mine ')
  await yorv.write('Plan.md', 'theirs\n')
  await yorv.press('Control+s')
  await page.getByText('changed by another program').waitFor()
  expect(await yorv.read('Plan.md')).toBe('mine old\n')
  const names = (await readdir(yorv.vault)).filter((name) => name.endsWith('.md') && name !== 'Plan.md')
  expect(await Promise.all(names.map((name) => yorv.read(name)))).toEqual(['theirs\n'])
})

test('what is typed follows a note whose folder another program has renamed', async () => {
  yorv = await Driver.start({ notes: { 'Work/Plan.md': 'old\n' } })
  await open('Plan', 'old')
  await yorv.type('one ')
  await rename(join(yorv.vault, 'Work'), join(yorv.vault, 'Garden'))
  await yorv.type('two ')
  await yorv.untilSaved('Garden/Plan.md', 'one two old\n')
  await yorv.type('three ')
  await yorv.untilSaved('Garden/Plan.md', 'one two three old\n')
  expect(await readdir(yorv.vault)).not.toContain('Work')
})

test('a command whose output goes to a note goes on in a copy once the user writes there', async () => {
  yorv = await Driver.start({ notes: { 'Log.md': 'old\n' } })
  await open('Log', 'old')
  const log = openSync(join(yorv.vault, 'Log.md'), 'a')
  try {
    for (const word of ['one', 'two', 'three']) {
      await yorv.type(`${word} `)
      await yorv.until(`the word "${word}"`, async () => (await yorv.read('Log.md')).includes(word))
      writeSync(log, `${word} line\n`)
    }
  } finally {
    closeSync(log)
  }
  expect(await yorv.read('Log.md')).toBe('one two three old\n')
  expect(await yorv.read('Log (other program).md')).toBe('old\none line\ntwo line\nthree line\n')
})

test('a vault that is gone is not made anew, and gets the text once it is back', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n' } })
  const { page } = yorv
  await open('Plan', 'old')
  const away = join(yorv.folder, 'away')
  await rename(yorv.vault, away)
  await yorv.type('new ')
  await page.getByText('folder is gone').waitFor()
  expect(await readdir(yorv.folder)).not.toContain('vault')
  await rename(away, yorv.vault)
  await yorv.press('Control+s')
  await yorv.untilSaved('Plan.md', 'new old\n')
})

test('every key and every added line is in the file once, whoever writes at the same time', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n' } })
  const path = join(yorv.vault, 'Plan.md')
  const numbers = Array.from({ length: 50 }, (_, number) => number)
  await yorv.openNote('Plan', 'old')
  await yorv.press('Control+End')
  await yorv.page.evaluate(() => window.appBridge!.showQuickCapture())
  const capture = await yorv.window('quick-capture')
  await capture.evaluate(await moduleForPage('src/window/core/context/index.ts'))
  for (const number of numbers) {
    await yorv.query(
      `INSERT INTO audio_recordings (id, note_path, file_path, duration_ms, size_bytes, mime_type, recorded_at)
       VALUES (?, ?, ?, 1, 1, 'audio/webm', 1)`,
      [`r${number}`, path, `/${number}`],
    )
  }

  let typed = ''
  const type = async (word: string) => {
    await yorv.type(word)
    typed += word
  }
  await type('first ')
  const added = capture.evaluate(
    async ([note, all]) => {
      const { quickCaptures } = (
        window as never as { built: typeof import('#core/context/index.ts') }
      ).built.getRuntime()
      const answers = []
      for (const number of all) answers.push(await quickCaptures.append(note, `line ${number}.`))
      return answers
    },
    [path, numbers] as const,
  )
  const spoken = yorv.page.evaluate(async (all) => {
    const answers = []
    for (const number of all) {
      const transcript = { recordingId: `r${number}`, transcript: `said ${number}.`, provider: 'test' }
      answers.push(await window.appBridge!.voiceApplyTranscript(transcript))
    }
    return answers
  }, numbers)
  let isDone = false
  const written = Promise.all([added, spoken]).finally(() => (isDone = true))
  while (!isDone) await type(`${typed.length} `)
  expect((await written).flat().filter(({ success }) => !success)).toEqual([])

  let text = ''
  await yorv.until('the last key', async () => (text = await yorv.read('Plan.md')).includes(typed))
  const pieces = numbers.flatMap((number) => [
    `line ${number}.`,
    `<!-- yorv:voice-transcript:r${number}:start -->\nsaid ${number}.\n<!-- yorv:voice-transcript:r${number}:end -->`,
  ])
  const all = ['old', typed, ...pieces]
  expect(all.filter((piece) => text.split(piece).length !== 2)).toEqual([])
  expect(all.reduce((rest, piece) => rest.replace(piece, ''), text).trim()).toBe('')
}, 900_000)
