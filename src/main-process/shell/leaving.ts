export interface Saving {
  /** Aborted once nobody waits for the texts any more. */
  signal: AbortSignal
  /** The system ends the program soon, whatever is still unsaved. */
  isForced(): boolean
  /** Called if saving takes seconds, with the names of what is still unsaved. */
  tellSlow(changes: string[]): void
}

export interface Steps {
  /** Returns false if words of the user would be lost. */
  saveTexts(saving: Saving): Promise<boolean>
  /** Asks the user, who may keep the program open. The signal withdraws the question. */
  mayLoseTexts(signal: AbortSignal): Promise<boolean>
  /** The same while these changes are still being saved. If the program has to end, the user is only told so. */
  mayLeaveUnfinished(changes: string[], isForced: boolean, signal: AbortSignal): Promise<boolean>
  /** Called if the attempt is withdrawn. */
  stay(): void
  end(): Promise<void> | void
}

/**
 * Ends the program, or hides its window, when the user or the system asks for it. Until all texts are saved the window
 * stays, and says what it waits for. Only the system can't be told to wait.
 */
export function createLeaving({ saveTexts, mayLoseTexts, mayLeaveUnfinished, stay, end }: Steps) {
  let stage: 'running' | 'saving' | 'waiting' | 'asking' | 'ending' = 'running'
  let isForced = false
  let attempt = new AbortController()

  /** The first decision of an attempt counts. */
  async function decide({ signal }: AbortController, mayEnd: boolean): Promise<void> {
    if (signal.aborted) return
    attempt.abort()
    stage = mayEnd ? 'ending' : 'running'
    if (mayEnd) await end()
    else stay()
  }

  async function leave(by: 'user' | 'system'): Promise<void> {
    isForced ||= by === 'system'
    if (stage === 'saving' || stage === 'ending' || (stage !== 'running' && !isForced)) return
    attempt.abort()
    const own = (attempt = new AbortController())
    stage = 'saving'
    const isSaving = new AbortController()
    async function askMeanwhile(changes: string[]): Promise<void> {
      if (stage !== 'saving' || own.signal.aborted) return
      if (!isForced) stage = 'waiting'
      const signal = AbortSignal.any([own.signal, isSaving.signal])
      const mayEnd = await mayLeaveUnfinished(changes, isForced, signal)
      if (!signal.aborted && !isForced) await decide(own, mayEnd)
    }
    const isSaved = await saveTexts({
      signal: own.signal,
      isForced: () => isForced,
      tellSlow: (changes) => void askMeanwhile(changes),
    })
    isSaving.abort()
    if (own.signal.aborted) return
    if (isSaved || isForced) return decide(own, true)
    stage = 'asking'
    await decide(own, await mayLoseTexts(own.signal))
  }

  return {
    leave,
    /** Withdraws the attempt. */
    stay: () => void decide(attempt, false),
    /** The windows may close now. */
    isEnding: (): boolean => stage === 'ending',
    /**
     * Called when the user starts the program again. Returns false if it is about to end, so that the later start runs by
     * itself.
     */
    isStaying(): boolean {
      if (stage === 'waiting') void decide(attempt, false)
      return stage === 'running' || stage === 'asking'
    },
  }
}
