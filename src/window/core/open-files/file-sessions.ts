import { appStore } from '../workspace/app-store.ts'
import { isUnlocked } from '../workspace/is-unlocked.ts'
import { findNote } from '../workspace/note-list.ts'
import type { FileSession } from './file-session.ts'
import type { OpenFilePorts } from './open-file.ts'
import { createOpenFiles } from './open-files.ts'

interface SessionKind<Session> {
  /** What a user calls it. */
  thing: string
  /** Whether all editors of a file have one session. Others meet in the file, like two programs of one user. */
  isShared: boolean
  create(path: string, ports: OpenFilePorts): Session
  onEnd?(session: Session): void
}

/** The sessions of one kind of files that are no text. */
export function createFileSessions<Session extends FileSession<object>>(kind: SessionKind<Session>) {
  const { thing, isShared, create, onEnd } = kind
  const sessions = createOpenFiles<Session>({
    thing,
    isUsed: ({ editors, isHeld, path }) =>
      editors > 0 || (isHeld && isUnlocked(path) && findNote(appStore.getState().notes, path) !== undefined),
    onEnd,
  })
  return {
    /** Each editor has to leave the session again. */
    join(path: string): Session {
      const known = sessions.find((one) => one.path === path && (isShared || !one.editors))
      const session = known ?? sessions.open((ports) => create(path, ports))
      session.editors++
      return session
    },
    leave(session: Session): void {
      session.editors--
      sessions.leave(session)
    },
  }
}
