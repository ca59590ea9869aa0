import { beforeEach, expect, test } from 'vitest'
import type { VoiceRecordingSaveRequest } from '#shared/channels/attachments.ts'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const saves: VoiceRecordingSaveRequest[] = []
let announcedPauses = 0
/** The pieces of an unsaved recording that the main process has received. */
const pieces: Uint8Array[] = []
let pieceCount = 0
let failure: string | undefined
/** What the main process saves as soon as it can. */
const kept: VoiceRecordingSaveRequest[] = []
let canKeep = true
beforeEach(() => {
  saves.length = kept.length = pieces.length = pieceCount = announcedPauses = 0
  failure = undefined
  canKeep = true
})

async function show(settings = {}) {
  await bench.show('features/voice/voice-recorder.fixture.tsx', {
    settings,
    answers: {
      async voiceKeepPiece({ audioBytes }) {
        if (pieceCount++ === 0) return { success: false, error: 'No space left on the disk' }
        pieces.push(audioBytes)
        return { success: true }
      },
      async voiceKeepRecording(recording) {
        if (!canKeep) return { success: false, error: failure }
        kept.push(recording)
        return { success: true }
      },
      voiceDiscardPieces: async () => ({ success: true }),
      async voiceAnnouncePause() {
        announcedPauses++
        return { success: true }
      },
      // The saved note opens even if this fails.
      voiceUpdateTranscriptStatus: async () => ({ success: false, error: 'Recording not found.' }),
      voiceListPendingTranscriptions: async () => [],
      async voiceRecordingSave(recording) {
        saves.push(recording)
        if (failure) return { success: false, error: failure }
        const notePath = '/vault/Voice Notes/a.md'
        return {
          success: true,
          notePath,
          audioFilePath: 'a.webm',
          recordingId: recording.recordingId!,
          durationLabel: '',
        }
      },
    },
  })
  // Simulates a microphone that records a tone.
  await bench.page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = async () => {
      const context = new AudioContext()
      const tone = context.createOscillator()
      const microphone = context.createMediaStreamDestination()
      tone.connect(microphone)
      tone.start()
      Object.assign(window, { unplug: () => microphone.stream.getTracks().forEach((track) => track.stop()) })
      return microphone.stream
    }
  })
}
const record = () => bench.page.getByRole('button', { name: 'Record', exact: true }).click()
const stop = () => bench.page.getByRole('button', { name: 'Stop and save' }).click()
const untilTimeShows = (time: string | RegExp) => bench.page.getByRole('timer').getByText(time).waitFor()

test('a recording that can not be saved is kept until it can', async () => {
  await show()
  const { page } = bench
  canKeep = false
  failure = 'No space left on the disk'
  await record()
  await untilTimeShows('0:01')
  // The bars move as long as the recording runs.
  await page.getByRole('button', { name: 'Pause recording' }).click()
  expect(await accessibilityFaults(page)).toEqual([])
  await stop()
  await page.getByRole('alert').getByText(failure).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: 'Later' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByText('Open the recorder to save it.').waitFor()

  await record()
  await page.getByRole('button', { name: 'Try again' }).click()
  canKeep = true
  await page.getByRole('button', { name: 'Later' }).click()
  await page.getByText('It becomes a note as soon as it can be saved.').waitFor()
  expect(saves).toHaveLength(2)
  expect(saves[1]).toEqual(saves[0])
  expect(kept).toEqual([saves[0]])
  // Nothing is left for the next one.
  await record()
  await untilTimeShows('0:01')
})

test('Enter saves, and tries again if that fails', async () => {
  await show()
  const { page } = bench
  failure = 'No space left on the disk'
  await record()
  await untilTimeShows('0:01')
  await page.keyboard.press('Enter')
  await page.locator('button:focus').getByText('Try again').waitFor()
  failure = undefined
  // A second Enter right after the first would count as held.
  for (const key of ['Shift+Tab', 'Tab']) await page.keyboard.press(key)
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(saves).toHaveLength(2)
})

test('what was heard until the microphone was unplugged is saved, and could be recovered before', async () => {
  await show()
  await record()
  await expect.poll(() => pieceCount, { timeout: 10_000 }).toBeGreaterThan(0)
  await bench.page.evaluate(() => (window as never as { unplug(): void }).unplug())
  await bench.page.getByText('The recording ended early and was saved.').waitFor()
  expect(saves).toHaveLength(1)
  expect(Buffer.concat(pieces).equals(saves[0]!.audioBytes)).toBe(true)
})

test('pauses do not count, and a cancelled recording can be brought back', async () => {
  await show()
  const { page } = bench
  await record()
  await untilTimeShows('0:02')
  await page.getByRole('button', { name: 'Pause recording' }).click()
  const shown = await page.getByRole('timer').textContent()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => saves.length).toBe(1)
  expect(`0:0${Math.floor(saves[0]!.durationMs / 1000)}`).toBe(shown)
})

test('a long recording is only discarded by whoever says so, and goes on until then', async () => {
  await show()
  const { page } = bench
  await record()
  await untilTimeShows('0:01')
  await page.evaluate(() => {
    const now = performance.now.bind(performance)
    performance.now = () => now() + 40_000
    // While the machine sleeps, only this clock goes on, and nothing is recorded.
    const time = Date.now
    Date.now = () => time() + 8 * 3_600_000
  })
  await untilTimeShows(/0:4|0:5/)
  const before = (await page.getByRole('timer').textContent())!
  const question = page.getByRole('alertdialog', { name: 'Discard the recording?' })
  for (const ask of [
    () => page.mouse.click(5, 5),
    () => page.keyboard.press('Escape'),
    () => page.getByRole('button', { name: 'Cancel (Esc)' }).click(),
  ]) {
    await ask()
    await question.waitFor()
    await page.keyboard.press('Escape')
    await question.waitFor({ state: 'detached' })
  }
  await expect.poll(() => page.getByRole('timer').textContent()).not.toBe(before)
  await page.keyboard.press('Escape')
  await question.getByRole('button', { name: 'Discard' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => saves.length).toBe(1)
})

test('a recording pauses with its window out of sight, and the desktop says so once', async () => {
  await show()
  const { page } = bench
  await record()
  await untilTimeShows('0:01')
  for (const isHidden of [true, false, true])
    await page.evaluate((hidden) => {
      Object.defineProperty(document, 'hidden', { value: hidden, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    }, isHidden)
  await page.getByText('Paused · Click stop to save').waitFor()
  expect(announcedPauses).toBe(1)
})

test.each([
  [true, ['halo', 'ring']],
  [false, []],
])('with hardware acceleration %s, these go on moving: %j', async (isOn, moving) => {
  await show({ 'advanced.hardwareAcceleration': isOn })
  await record()
  await untilTimeShows('0:01')
  const names = await bench.page.evaluate(() =>
    document
      .getAnimations()
      .filter(({ effect }) => effect!.getTiming().iterations === Infinity)
      .map((animation) => (animation as CSSAnimation).animationName),
  )
  expect(names.map((name) => name.replace(/^_|_\w*$/g, '')).toSorted()).toEqual(moving)
})

test('without permission the user learns what to do', async () => {
  await show()
  await bench.page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('no', 'NotAllowedError'))
  })
  await record()
  await bench.page.getByText('Microphone permission was denied.').waitFor()
  await bench.page.getByRole('button', { name: 'Close' }).click()
  await bench.page.getByRole('dialog').waitFor({ state: 'detached' })
})
