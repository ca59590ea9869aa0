import { setTimeout as delay } from 'node:timers/promises'
import { isLockedFilePath, pathBaseName } from '#shared/paths/index.ts'
import { answersSoon } from '../files/index.ts'
import { failureText, TooLarge } from './failure.ts'
import { hasProtectedFolderManifest } from './format.ts'
import { finishProtection } from './seal.ts'
import type { ProtectionSession, ProtectionSessions } from './sessions.ts'
import { changeProtection, LONGEST_LEAVE } from './turns.ts'
import type { ChangingFiles, PathMove } from './types.ts'

interface LockDependencies {
  files: ChangingFiles
  sessions: ProtectionSessions
  /** Called with the files of a folder that were sealed. */
  onSealed(root: string, sealed: readonly PathMove[]): Promise<void>
  showMessage(title: string, message: string): void
}

/** Locks items. What others have written into an unlocked folder is sealed before its key is forgotten. */
export function createLock({ files, sessions, onSealed, showMessage }: LockDependencies) {
  async function finish({ rootPath, dek }: ProtectionSession): Promise<void> {
    if (isLockedFilePath(rootPath) || !(await hasProtectedFolderManifest(files, rootPath))) return
    const sealed: PathMove[] = []
    try {
      await finishProtection(files, rootPath, dek, sealed)
    } finally {
      if (sealed.length > 0) await onSealed(rootPath, sealed)
    }
  }

  async function close(session: ProtectionSession): Promise<void> {
    try {
      await finish(session)
    } catch (error) {
      const { rootPath } = session
      console.error('[protected-files] a folder could not be locked completely:', error)
      const advice =
        error instanceof TooLarge
          ? 'Move such files out of the folder.'
          : 'Unlock the folder and lock it again to encrypt it.'
      showMessage(
        'Not everything is locked',
        `${failureText(rootPath, error)} What other programs have written into "${pathBaseName(rootPath)}" can still be read without the password. ${advice}`,
      )
    } finally {
      sessions.forgetEnded(session)
    }
  }

  return {
    /** From the call on, nothing of the item can be read. The rest waits for the disk. */
    async lock(path: string): Promise<void> {
      const ended = sessions.endSessions(path)
      await Promise.all(ended.map((session) => changeProtection(session.rootPath, () => close(session))))
    },

    /** Called before the program ends or another vault opens, which wait only for disks that answer. */
    async sealBeforeLeaving(): Promise<void> {
      const seal = async (rootPath: string) => {
        if (!(await answersSoon(rootPath))) return
        await changeProtection(rootPath, () => sessions.withRootKey(rootPath, (dek) => finish({ rootPath, dek })))
      }
      const roots = [...sessions.listUnlockedProtectedRoots(), ...sessions.listEndingRoots()]
      const all = Promise.allSettled(roots.map(seal))
      await Promise.race([all, delay(LONGEST_LEAVE, undefined, { ref: false })])
    },
  }
}
