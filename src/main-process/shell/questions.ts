import type { Question } from '#shared/channels/protocol.ts'
import type { Page } from '../channels/index.ts'

const waiting = new WeakMap<Page, Map<number, (button: number) => void>>()
let lastId = 0

/** Asks in the page, in the look of the window. Closing the question, or the window, is the first button. */
export function askInPage(page: Page, question: Omit<Question, 'id'>): Promise<number> {
  return new Promise((resolve) => {
    const id = ++lastId
    const questions = waiting.get(page) ?? new Map()
    waiting.set(page, questions)
    const forget = page.onGone(() => resolve(0))
    questions.set(id, (button: number) => {
      forget()
      resolve(button)
    })
    page.tellBridge('bridge:question', { id, ...question })
  })
}

export function answerQuestion(page: Page, id: number, button: number) {
  const questions = waiting.get(page)
  questions?.get(id)?.(Number.isInteger(button) ? button : 0)
  questions?.delete(id)
}
