import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { LLMock } from '@copilotkit/aimock'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

const NOTES = {
  'Library/Echo.md': '# Echo\n\nA clap in the reading room takes 2.1 seconds to fade.\n',
  'Garden/Shed.md': '# Shed\n\nThe echo of the reading room is heard in the shed.\n',
}

const vendor = new LLMock({ port: 0 })
let yorv: Driver
beforeEach(() => vendor.start())
afterEach(async () => {
  await yorv?.close()
  await vendor.stop()
})

test('a question is answered from the notes of a folder, and the chat outlasts a restart and becomes a note', async () => {
  vendor.onMessage(/How long/, { content: 'A clap takes **2.1 seconds** to fade. [S1]' })
  vendor.onMessage(/Which felt/, { error: { message: 'slow down' }, status: 429 })
  const settings = { 'ai.provider': 'ollama', 'ai.ollama.url': vendor.url, 'ai.ollama.model': 'small' }
  yorv = await Driver.start({ notes: NOTES, settings })
  const field = () => yorv.page.getByPlaceholder('Ask about your notes...')
  const sources = () => yorv.page.getByRole('log').getByRole('button', { name: /^S\d/ })

  await yorv.press('Control+l')
  // Who chooses a folder goes on typing.
  const choose = async (folder: string) => {
    await yorv.page.getByRole('button', { name: 'Entire vault' }).click()
    await yorv.page.getByRole('button', { name: folder, exact: true }).click()
  }
  await choose('Garden')
  await yorv.page.keyboard.type('How long is the echo ')
  await yorv.page.getByRole('button', { name: 'Clear scope' }).click()
  await yorv.page.keyboard.type('in the reading ')
  await choose('Library')
  await yorv.page.keyboard.type('room?')
  await yorv.press('Enter')
  // The next question can be typed while the answer comes.
  await yorv.page.keyboard.type('Which felt for the reading room?')
  await yorv.page.getByText('A clap takes 2.1 seconds to fade. S1').waitFor()
  await expect.poll(() => sources().allInnerTexts()).toEqual([expect.stringContaining('Echo')])
  expect(JSON.stringify(vendor.getRequests())).not.toContain('shed')
  const copied = yorv.page.evaluate(async () => {
    const paste = await new Promise<ClipboardEvent>((resolve) => addEventListener('paste', resolve, { once: true }))
    return paste.clipboardData!.getData('text/html')
  })
  await yorv.page.getByText('2.1 seconds', { exact: true }).dblclick()
  await yorv.press('Control+c', 'Control+v', 'Control+z')
  expect(await copied).toMatch(/ color: rgb\(0, 0, 0\);(?!.*background-color)/)
  await yorv.page.getByRole('button', { name: 'Continue in a note' }).dblclick()
  await yorv.untilWritingIn('From Ask Brain')
  await yorv.press('Control+l')
  await sources().click()
  await yorv.untilWritingIn('A clap in the reading room')

  // The typed question is still there after a look at a note.
  await yorv.press('Control+l')
  await expect.poll(() => field().inputValue()).toBe('Which felt for the reading room?')
  await field().click()
  await yorv.press('Enter')
  await yorv.page.getByRole('button', { name: 'Try again' }).waitFor()

  await yorv.quit()
  await yorv.launch()
  await yorv.press('Control+l')
  await yorv.page.getByText('A clap takes 2.1 seconds to fade. S1').waitFor()
  // The question stays, even though it has no answer.
  await yorv.page.getByRole('button', { name: 'Retry answer' }).waitFor()
  await yorv.page.getByRole('button', { name: 'More options' }).click()
  await yorv.page.getByRole('menuitem', { name: 'Save chat as note' }).click()
  await yorv.untilWritingIn('Ask Brain conversation')
  expect(await yorv.read('How long is the echo in the reading room.md')).toContain('- [[Echo]]\n')

  // A source that another program has moved away appears again once it is back.
  await rm(join(yorv.vault, 'Library/Echo.md'))
  await yorv.row('Echo').waitFor({ state: 'detached' })
  await yorv.press('Control+l')
  await sources().click()
  await yorv.page.getByText("This note can't be read").waitFor()
  await yorv.write('Library/Echo.md', NOTES['Library/Echo.md'])
  await yorv.untilWritingIn('A clap in the reading room')

  // The choice can be taken back when the last folder is gone.
  await yorv.press('Control+l')
  await yorv.page.getByRole('button', { name: 'Entire vault' }).click()
  await yorv.page.getByRole('button', { name: 'Library', exact: true }).click()
  for (const folder of ['Library', 'Garden']) await rm(join(yorv.vault, folder), { recursive: true })
  await yorv.row('Garden').waitFor({ state: 'detached' })
  await yorv.page.getByRole('button', { name: 'Clear scope' }).click()
  const madeOfAnswer = (await readdir(yorv.vault)).filter((name) => name.startsWith('A clap'))
  expect(madeOfAnswer).toEqual(['A clap takes 2.1 seconds to fade.md'])
})

test('a question that was not sent is there again after a reload and after the end of the program', async () => {
  yorv = await Driver.start({ notes: NOTES })
  const field = () => yorv.page.getByPlaceholder('Ask about your notes...')
  await yorv.press('Control+l')
  await field().fill('Which felt')
  await yorv.quit()
  await yorv.launch()
  await yorv.press('Control+l')
  await field().press('End')
  await yorv.type(' for the reading room?')
  await yorv.reload()
  await yorv.press('Control+l')
  await expect.poll(() => field().inputValue()).toBe('Which felt for the reading room?')
})
