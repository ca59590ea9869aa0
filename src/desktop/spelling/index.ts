import { fork, type ChildProcess } from 'node:child_process'
import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { processFile } from '../process-file.ts'

export interface SpellingRequest {
  id: number
  kind: 'is-misspelled' | 'suggestions' | 'corrections-of-typed' | 'add-word'
  word: string
  around?: string
}

export interface SpellingAnswer {
  id: number
  value: boolean | string[] | null
}

/** Checks the spelling of words. If no dictionary is available, every word counts as correct. */
export interface Spelling {
  /**
   * False when one of the languages or the user's own list knows the word, or when the text around it is in a language
   * without a dictionary.
   */
  isMisspelled(word: string, around?: string): Promise<boolean>
  /** Best first, none for a word that is right. They are in the language of the text around the word. */
  suggestions(word: string, around?: string): Promise<string[]>
  /**
   * Returns the suggestions for a word that is being typed. There are none while most of the words typed before are in
   * a language without a dictionary.
   */
  correctionsOfTyped(word: string): Promise<string[]>
  /** Adds the word to the user's own list, which is stored. */
  addWord(word: string): Promise<void>
  stop(): void
}

export interface SpellingOptions {
  /** The user's own words, one a line. */
  wordsFile: string
  file?: string
  added?(): void
  log?(line: string): void
}

/** After this many failures without a single answer, the process isn't started again. */
const MOST_FAILURES = 3

/** The dictionaries take some 120 MB and 0.3 s, so they live in a process that starts with the first question. */
export function createSpelling({
  wordsFile,
  file = processFile('spelling'),
  added,
  log = console.warn,
}: SpellingOptions): Spelling {
  let child: ChildProcess | null = null
  let failures = 0
  let lastId = 0
  const waiting = new Map<number, (value: SpellingAnswer['value']) => void>()

  function start(): ChildProcess {
    const started = fork(file, [], { execArgv: [] })
    const ended = (reason: unknown) => {
      if (child !== started) return
      child = null
      failures++
      log(`[Spelling] The checker ended: ${reason}`)
      giveUp()
    }
    started.on('message', ({ id, value }: SpellingAnswer) => {
      failures = 0
      waiting.get(id)?.(value)
      waiting.delete(id)
    })
    started.on('error', ended)
    started.on('exit', (code, signal) => ended(signal ?? `code ${code}`))
    // Checking never keeps the program from ending.
    started.unref()
    started.channel?.unref()
    return started
  }

  function giveUp(): void {
    for (const answer of waiting.values()) answer(null)
    waiting.clear()
  }

  function send(to: ChildProcess, question: Omit<SpellingRequest, 'id'>): Promise<SpellingAnswer['value']> {
    return new Promise((resolve) => {
      const id = ++lastId
      waiting.set(id, resolve)
      to.send({ id, ...question } satisfies SpellingRequest, (error) => {
        if (error && waiting.delete(id)) resolve(null)
      })
    })
  }

  async function ask(kind: SpellingRequest['kind'], word: string, around?: string): Promise<SpellingAnswer['value']> {
    if (!child) {
      if (failures >= MOST_FAILURES) return null
      const started = (child = start())
      ownWords = readFile(wordsFile, 'utf8')
        .catch(() => '')
        .then((text) => {
          for (const own of text.split('\n')) if (own) void send(started, { kind: 'add-word', word: own })
        })
    }
    // A word of the user's own list must not be marked because it was asked for early.
    await ownWords
    return child ? send(child, { kind, word, around }) : null
  }
  let ownWords: Promise<void> = Promise.resolve()

  return {
    isMisspelled: async (word, around) => (await ask('is-misspelled', word, around)) === true,
    suggestions: async (word, around) => ((await ask('suggestions', word, around)) ?? []) as string[],
    correctionsOfTyped: async (word) => ((await ask('corrections-of-typed', word)) ?? []) as string[],
    async addWord(word) {
      const own = word.trim().replace(/\s+/g, ' ')
      if (!own) return
      await mkdir(dirname(wordsFile), { recursive: true })
      await appendFile(wordsFile, `${own}\n`)
      added?.()
      if (child) await ask('add-word', own)
    },
    stop() {
      const stopped = child
      child = null
      stopped?.kill()
      giveUp()
    },
  }
}
