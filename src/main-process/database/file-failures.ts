import { writeFileSync } from 'node:fs'
import { errorCode } from '#shared/result.ts'
import type { Connection } from './types.ts'

/** Failures of the database file itself, during any write. */
export type FileFailure = 'full' | 'damaged'

const listeners = new WeakMap<Connection, (failure: FileFailure) => void>()

export const isDamage = (error: unknown) => /^SQLITE_(CORRUPT|NOTADB)/.test((error as { code?: string })?.code ?? '')
/** Without room, the log's own index can't grow either, which is reported as a failed write. */
export const isFull = (error: unknown) =>
  /^(ENOSPC|EDQUOT|SQLITE_(FULL|IOERR_(WRITE|SHMSIZE)))/.test(errorCode(error) ?? '')

export const markOf = (file: string) => `${file}-suspect`
/** Has the next start look through the file, which takes too long for every start. */
export const suspectDamage = (file: string) => writeFileSync(markOf(file), '')

export function onFileFailure(connection: Connection, listener: (failure: FileFailure) => void): void {
  listeners.set(connection, listener)
}

/** For every place that catches errors of the database. */
export function noteFileFailure(connection: Connection, error: unknown): void {
  if (isFull(error)) listeners.get(connection)?.('full')
  else if (isDamage(error)) listeners.get(connection)?.('damaged')
}
