import { readdir, stat } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import type { PathQuestion, PickerEntry, Question } from '#shared/channels/protocol.ts'
import type { Page } from '../channels/index.ts'

const waiting = new WeakMap<Page, Map<number, (answer: unknown) => void>>()
let lastId = 0

/** Whatever the page answers; nothing when it goes first. */
function answerOf(page: Page, ask: (id: number) => void): Promise<unknown> {
  return new Promise((settle) => {
    const id = ++lastId
    const questions = waiting.get(page) ?? new Map()
    waiting.set(page, questions)
    const forget = page.onGone(() => settle(undefined))
    questions.set(id, (answer: unknown) => {
      forget()
      settle(answer)
    })
    ask(id)
  })
}

export function answerQuestion(page: Page, id: number, answer: unknown) {
  const questions = waiting.get(page)
  questions?.get(id)?.(answer)
  questions?.delete(id)
}

/**
 * Asks in the page, in the look of the window. Closing the question, or the window, is the first button, and so is the
 * signal, which withdraws the question.
 */
export async function askInPage(page: Page, question: Omit<Question, 'id'>, signal?: AbortSignal): Promise<number> {
  const button = await answerOf(page, (id) => {
    page.tellBridge('bridge:question', { id, ...question })
    signal?.addEventListener('abort', () => page.tellBridge('bridge:question-over', id), { once: true })
  })
  return Number.isInteger(button) ? (button as number) : 0
}

/** Names what is unsaved. `what` closes once everything is saved. */
export function stillSaving(what: string, changes: string[]): Pick<Question, 'title' | 'message'> {
  const unsaved = changes.length ? `Not saved yet: ${changes.join(', ')}. ` : ''
  return {
    title: 'Yorv is still saving',
    message: `${unsaved}${what} closes by itself as soon as everything is saved.`,
  }
}

/** Has a path chosen in the page, where the desktop has no dialog for that. */
export async function choosePathInPage(page: Page | null, question: PathQuestion): Promise<string | null> {
  const path = page && (await answerOf(page, (id) => page.tellBridge('bridge:path-question', { id, ...question })))
  return typeof path === 'string' && isAbsolute(path) ? resolve(path) : null
}

const leadsToFolder = (link: string) =>
  stat(link).then(
    (status) => status.isDirectory(),
    () => false,
  )

export async function listFolderForPicker(folder: string): Promise<PickerEntry[] | null> {
  const entries = isAbsolute(folder) ? await readdir(folder, { withFileTypes: true }).catch(() => null) : null
  if (!entries) return null
  const listed: PickerEntry[] = []
  for (const entry of entries) {
    const { name } = entry
    listed.push({
      name,
      isFolder: entry.isSymbolicLink() ? await leadsToFolder(join(folder, name)) : entry.isDirectory(),
    })
  }
  return listed
}
