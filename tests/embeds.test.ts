import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

const plan = `# Project plan
<img src="crane.svg" alt="Crane">

| Bird |
| --- |
| ![Ibis](crane.svg) |

![[Start]]

## Risks
Rain

## Team
Ann and Ben ^abc1

\`\`\`mermaid
flowchart LR
  Ann --> Ben
\`\`\`
`

test('a recording of the screen plays with its picture, and one of the voice has none', async () => {
  yorv = await Driver.start({ notes: { 'Films.md': 'Films\n\n![[screen.webm]]\n\n![[voice.webm]]\n' } })
  const { page } = yorv
  for (const name of ['screen', 'voice']) {
    const bytes = await page.evaluate(async (isFilm) => {
      const sound = new AudioContext().createMediaStreamDestination().stream
      const canvas = document.createElement('canvas')
      const picture = canvas.getContext('2d')!
      const drawing = setInterval(() => picture.fillRect(0, 0, 9, 9), 50)
      const recorder = new MediaRecorder(isFilm ? canvas.captureStream(9) : sound)
      const parts: Blob[] = []
      recorder.ondataavailable = ({ data }) => {
        parts.push(data)
        // Until then, no picture was there yet.
        if (data.size && recorder.state === 'recording') recorder.stop()
      }
      const stopped = new Promise((resolve) => (recorder.onstop = resolve))
      recorder.start(isFilm ? 100 : undefined)
      if (!isFilm) recorder.stop()
      await stopped
      clearInterval(drawing)
      return Array.from(new Uint8Array(await new Blob(parts).arrayBuffer()))
    }, name === 'screen')
    await yorv.write(`${name}.webm`, new Uint8Array(bytes))
  }
  await yorv.openNote('Films', 'Films')
  await page.getByLabel('screen.webm').and(page.locator('video')).waitFor()
  await page.getByLabel('voice.webm').and(page.locator('audio')).waitFor()
})

test('a note shows the parts of others that it names, and two that embed each other are no trouble', async () => {
  const embeds = ['Project plan#Risks', 'Project plan#^abc1', '#Summary', 'Missing note', 'Project plan|All of it']
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="70" height="50" />'
  const text = `# Start\n\n![[heron.svg]]\n\n${embeds.map((name) => `![[${name}]]`).join('\n\n')}\n\n## Summary\nAll is well\n`
  yorv = await Driver.start({
    notes: {
      'Start.md': text,
      'Work/Project plan.md': plan,
      'Pictures/2026/heron.svg': picture,
      'Work/crane.svg': picture,
    },
  })
  const { page } = yorv
  await yorv.openNote('Start', 'All is well')
  // Pictures are found by their name alone, like notes.
  const widthOf = (name: string) =>
    page
      .getByAltText(name)
      .last()
      .evaluate((image: HTMLImageElement) => image.naturalWidth)
  await expect.poll(() => widthOf('heron.svg')).toBe(70)
  const embedded = page.locator('.cm-note-embed-body')
  await expect.poll(() => embedded.nth(4).textContent()).toContain('Project plan')
  const parts = async () => (await embedded.allTextContents()).slice(0, 4)
  await expect.poll(parts).toEqual(['RisksRain', 'Ann and Ben', 'SummaryAll is well', 'Embedded note not found'])
  // The note itself is only named there.
  await embedded.nth(4).getByRole('button', { name: 'Start' }).waitFor()
  await embedded.nth(4).locator('.cm-mermaid-rendered').waitFor()

  // What is written into it elsewhere appears.
  await yorv.write('Work/Project plan.md', plan.replace('Rain', 'Storm'))
  await embedded.first().getByText('Storm').waitFor()
  await page.getByRole('button', { name: 'All of it' }).click()
  await yorv.untilWritingIn('Ann and Ben')
  // Other programs write paths from the note's folder.
  for (const name of ['Crane', 'Ibis']) await expect.poll(() => widthOf(name)).toBe(70)
})
