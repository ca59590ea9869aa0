export interface Quitting {
  /** Returns false if words of the user would be lost. */
  saveTexts(): Promise<boolean>
  /** Asks the user, who may keep the program open. */
  mayLoseTexts(): Promise<boolean>
  end(): Promise<void>
}

/**
 * Ends the program when the user or the system asks for it. Until all texts are saved its windows stay. Only the system
 * can't be told to wait.
 */
export function createQuitting({ saveTexts, mayLoseTexts, end }: Quitting) {
  let stage: 'running' | 'saving' | 'asking' | 'ending' = 'running'
  let isForced = false

  async function quit(by: 'user' | 'system'): Promise<void> {
    isForced ||= by === 'system'
    if (stage === 'saving' || stage === 'ending' || (stage === 'asking' && !isForced)) return
    stage = 'saving'
    if (!(await saveTexts()) && !isForced) {
      stage = 'asking'
      const mayLose = await mayLoseTexts()
      // The system may have ended the program meanwhile.
      if (isForced) return
      if (!mayLose) {
        stage = 'running'
        return
      }
    }
    stage = 'ending'
    await end()
  }

  return {
    quit,
    /** The windows may close now. */
    isEnding: (): boolean => stage === 'ending',
    /** A later start doesn't hand over its arguments. */
    isLeaving: (): boolean => stage === 'saving' || stage === 'ending',
  }
}
