import { expect, test } from 'vitest'
import { createLeaving, type Saving } from './leaving.ts'

/** The steps answer one after the other, when a test says so. */
function start() {
  const log: string[] = []
  const answers: ((answer: boolean) => void)[] = []
  const ask = (step: string) => {
    log.push(step)
    return new Promise<boolean>((resolve) => answers.push(resolve))
  }
  let saving: Saving
  const quitting = createLeaving({
    saveTexts: (given) => ((saving = given), ask('save')),
    mayLoseTexts: () => ask('question'),
    mayLeaveUnfinished: ([change], isForced, signal) => {
      signal.addEventListener('abort', () => log.push('question withdrawn'))
      return ask(`${isForced ? 'told' : 'asked'} of ${change}`)
    },
    stay: () => log.push('stay'),
    end: async () => void log.push('end'),
  })
  return {
    log,
    quitting,
    tellSlow: () => saving.tellSlow(['a film']),
    async answer(answer: boolean, number = 0) {
      answers.splice(number, 1)[0]!(answer)
      await new Promise(setImmediate)
    },
  }
}

test('a program whose texts are saved ends once, however often it is asked to', async () => {
  const { log, quitting, answer } = start()
  for (const by of ['user', 'user', 'system'] as const) void quitting.leave(by)
  expect([quitting.isStaying(), quitting.isEnding()]).toEqual([false, false])
  await answer(true)
  void quitting.leave('user')
  expect([log, quitting.isEnding()]).toEqual([['save', 'end'], true])
})

test('when words would be lost, the user can keep the program open, but the system ends it', async () => {
  const { log, quitting, answer } = start()
  void quitting.leave('user')
  await answer(false)
  void quitting.leave('user')
  expect([log, quitting.isStaying()]).toEqual([['save', 'question'], true])
  await answer(false)

  void quitting.leave('user')
  await answer(false)
  void quitting.leave('system')
  expect(log.splice(0)).toEqual(['save', 'question', 'stay', 'save', 'question', 'save'])
  await answer(true)
  await answer(false)
  expect(log).toEqual(['end'])
})

test('while saving takes long, the user can keep the program open or end it, and else it ends by itself', async () => {
  const slow = () => {
    const program = start()
    void program.quitting.leave('user')
    program.tellSlow()
    void program.quitting.leave('user')
    expect(program.log.splice(0)).toEqual(['save', 'asked of a film'])
    return program
  }
  const saved = slow()
  await saved.answer(true)
  expect(saved.log).toEqual(['question withdrawn', 'end'])

  const unsaved = slow()
  await unsaved.answer(false)
  expect(unsaved.log).toEqual(['question withdrawn', 'question'])

  const ended = slow()
  await ended.answer(true, 1)
  await ended.answer(false)
  expect(ended.log.filter((step) => step !== 'question withdrawn')).toEqual(['end'])

  for (const keep of [
    (program: ReturnType<typeof start>) => program.answer(false, 1),
    // The user starts the program again.
    async ({ quitting }: ReturnType<typeof start>) => void expect(quitting.isStaying()).toBe(true),
  ]) {
    const kept = slow()
    await keep(kept)
    await kept.answer(true)
    expect(kept.log.filter((step) => step !== 'question withdrawn')).toEqual(['stay'])
    void kept.quitting.leave('user')
    expect(kept.log.at(-1)).toBe('save')
  }
})

test('whoever is logged out is only told what is still being saved', async () => {
  const { log, quitting, answer, tellSlow } = start()
  void quitting.leave('system')
  tellSlow()
  await answer(false, 1)
  expect([log, quitting.isStaying()]).toEqual([['save', 'told of a film'], false])
  await answer(false)
  expect(log.at(-1)).toBe('end')
})
