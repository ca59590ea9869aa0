import { chmodSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createDialogs } from './dialogs.ts'

/** Stands in for the desktop's dialogs, which answer one after the other: with a path, or with a button's exit code. */
function answerDialogs(folder: string, answers: (string | number)[]): void {
  const lines = answers.map((answer, index) => {
    const act = typeof answer === 'number' ? `exit ${answer}` : `echo '${join(folder, answer)}'; exit 0`
    return `[ -e "$0.${index}" ] || { touch "$0.${index}"; ${act}; }`
  })
  const program = join(folder, 'zenity')
  writeFileSync(program, `#!/bin/sh\n${lines.join('\n')}\nexit 2\n`)
  chmodSync(program, 0o755)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
}

const [accept, cancel] = [0, 1]

test.each([
  ['gets its extension', ['Lecture 1.2'], 'Lecture 1.2.pdf'],
  ['keeps its own', ['Taken.pdf'], 'Taken.pdf'],
  ['keeps it in capitals', ['Plan.PDF'], 'Plan.PDF'],
  ['replaces a file that the dialog could not know', ['Taken', accept], 'Taken.pdf'],
  ['can be changed instead', ['Taken', cancel, 'Other'], 'Other.pdf'],
  ['can be given up', ['Taken', cancel, cancel], null],
])('the name of a saved file %s', async (_name, answers, saved) => {
  const folder = tempFolder()
  writeFileSync(join(folder, 'Taken.pdf'), '')
  answerDialogs(folder, answers)
  const log: string[] = []
  const dialogs = createDialogs({ log: (line) => log.push(line) })
  const path = await dialogs.saveFile({
    title: 'Export',
    name: 'Plan.pdf',
    filter: { name: 'PDF', extensions: ['pdf'] },
  })
  expect([path, log]).toEqual([saved && join(folder, saved), []])
})
