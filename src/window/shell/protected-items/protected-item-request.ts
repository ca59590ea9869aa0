import type { ProtectedItemInfo, protectedFilesService } from '#core/notes/index.ts'
import type { TrackEvent } from '#core/telemetry/index.ts'

export type ProtectedItemMode = 'protect' | 'access' | 'remove'
type ItemKind = 'file' | 'folder'

export interface ProtectedItemTarget {
  mode: ProtectedItemMode
  path: string
  isDirectory: boolean
  /** Null for items that are not protected yet. */
  info: ProtectedItemInfo | null
  /** The note for which the user asked, if its folder has the password. */
  note?: string
}

export interface ProtectedItemCallbacks {
  onComplete?(path: string): void
  onUnlocked?(rootPath: string, kind: ItemKind): void
  onProtectionRemoved?(path: string): void
}

export interface ProtectedItemInput {
  method: 'password' | 'recovery'
  password: string
  confirmation: string
  questions: { question: string; answer: string }[]
  /** Answers to the item's questions, in the same order. */
  answers: string[]
  /** The user knows that all notes of the folder lose the protection, not only the chosen one. */
  isWholeFolder?: boolean
}

const SHORTEST_PASSWORD = 8
const FAILED = 'Could not complete this action.'
const isFilled = (text: string) => text.trim() !== ''

/** Returns what the user still has to fill in, or null. */
export function findMissing({ mode, note }: ProtectedItemTarget, input: ProtectedItemInput): string | null {
  const { password, confirmation, questions, answers, method } = input
  if (mode === 'protect') {
    if ([...password].length < SHORTEST_PASSWORD) return `The password needs ${SHORTEST_PASSWORD} characters or more`
    if (password !== confirmation) return 'The passwords differ'
    // A single answer would open the item by itself, and is easier to guess than two.
    const areAnswered = questions.every(({ question, answer }) => isFilled(question) && isFilled(answer))
    const areLeftOut = !questions.some(({ answer }) => isFilled(answer))
    return areAnswered || areLeftOut ? null : 'Answer both recovery questions, or neither'
  }
  if (method === 'password' && !password) return 'Enter the password'
  if (method === 'recovery' && !(answers.length > 0 && answers.every(isFilled))) return 'Answer the recovery questions'
  return mode === 'remove' && note && !input.isWholeFolder ? 'Confirm that you mean the whole folder' : null
}

/** Returns the error message, or null. */
export async function submitProtectedItem(
  target: ProtectedItemTarget,
  input: ProtectedItemInput,
  callbacks: ProtectedItemCallbacks,
  service: typeof protectedFilesService,
  track: TrackEvent,
): Promise<string | null> {
  const { mode, path, isDirectory, info } = target
  const { method, password, answers } = input
  const kind = isDirectory ? 'folder' : 'file'
  if (mode === 'protect') {
    const result = await service.protect(path, password, input.questions)
    if (!result.success) return result.error ?? FAILED
    track('protected_item_created', { kind })
    callbacks.onComplete?.(result.path)
    return null
  }
  if (mode === 'remove') {
    const result =
      method === 'password'
        ? await service.removeProtectionWithPassword(path, password)
        : await service.removeProtectionWithRecovery(path, answers)
    if (!result.success) return result.error ?? FAILED
    track('protected_item_removed', { kind, format_version: info?.formatVersion ?? 2 })
    callbacks.onProtectionRemoved?.(result.path)
    return null
  }
  const result =
    method === 'password'
      ? await service.unlockWithPassword(path, password)
      : await service.unlockWithRecovery(path, answers)
  if (!result.success || !result.rootPath) return result.error ?? FAILED
  const opened = result.kind ?? kind
  track('protected_item_unlocked', { kind: opened, method, format_version: result.formatVersion ?? 2 })
  if (result.converted) track('protected_item_converted', { kind: opened })
  callbacks.onUnlocked?.(result.rootPath, opened)
  return null
}
