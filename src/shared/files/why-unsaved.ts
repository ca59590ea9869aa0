import { noteFileSuffix, pathBaseName } from '../paths/index.ts'
import { type FileTrouble, fileTrouble } from './file-trouble.ts'

/** Why a file or folder could not be written, in a sentence that names it. */
export function whyUnsaved(path: string, error: unknown): string {
  const file = pathBaseName(path)
  const name = `"${file.slice(0, file.length - noteFileSuffix(file).length)}"`
  const reasons: Partial<Record<FileTrouble, string>> = {
    'disk full': `The disk has no room for ${name}.`,
    'no permission': `You have no permission to change ${name}.`,
    'disk away': `The disk with ${name} is not connected.`,
    'disk silent': `The disk with ${name} doesn't answer.`,
    'disk failing': `The disk with ${name} reports an error.`,
    'vault gone': `The vault folder of ${name} is gone.`,
    locked: `${name} is locked.`,
  }
  return reasons[fileTrouble(error)] ?? `The file of ${name} could not be written.`
}

/** Says what a failed save waits for, or returns undefined if the next attempt will probably fail, too. */
export function waitingText(path: string, error: unknown, kept: string): string | undefined {
  const why = whyUnsaved(path, error)
  const keeps = `Your ${kept} is kept here, and saved once`
  const waiting: Partial<Record<FileTrouble, string>> = {
    'vault gone': `The vault folder is gone. ${keeps} the folder is back.`,
    'disk away': `${why} ${keeps} it is back.`,
    'disk silent': `${why} ${keeps} it does.`,
    'disk failing': `${why} ${keeps} it works again.`,
    'disk full': `The disk is full. ${keeps} there is room.`,
  }
  return waiting[fileTrouble(error)]
}
