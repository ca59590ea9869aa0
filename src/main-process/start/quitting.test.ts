import { expect, test } from 'vitest'
import { createQuitting } from './quitting.ts'

/** The steps answer one after the other, when a test says so. */
function start() {
  const log: string[] = []
  const answers: ((answer: boolean) => void)[] = []
  const ask = (step: string) => {
    log.push(step)
    return new Promise<boolean>((resolve) => answers.push(resolve))
  }
  const quitting = createQuitting({
    saveTexts: () => ask('save'),
    mayLoseTexts: () => ask('question'),
    end: async () => void log.push('end'),
  })
  return {
    log,
    quitting,
    async answer(answer: boolean) {
      answers.shift()!(answer)
      await new Promise(setImmediate)
    },
  }
}

test('a program whose texts are saved ends once, however often it is asked to', async () => {
  const { log, quitting, answer } = start()
  for (const by of ['user', 'user', 'system'] as const) void quitting.quit(by)
  expect([quitting.isLeaving(), quitting.isEnding()]).toEqual([true, false])
  await answer(true)
  void quitting.quit('user')
  expect([log, quitting.isEnding()]).toEqual([['save', 'end'], true])
})

test('when words would be lost, the user can keep the program open, but the system ends it', async () => {
  const { log, quitting, answer } = start()
  void quitting.quit('user')
  await answer(false)
  void quitting.quit('user')
  expect([log, quitting.isLeaving()]).toEqual([['save', 'question'], false])
  await answer(false)

  void quitting.quit('user')
  await answer(false)
  void quitting.quit('system')
  expect(log.splice(0)).toEqual(['save', 'question', 'save', 'question', 'save'])
  await answer(true)
  await answer(false)
  expect(log).toEqual(['end'])
})
