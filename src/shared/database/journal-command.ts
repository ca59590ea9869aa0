import type { SqlValue } from '../channels/results.ts'
import type { Statement } from './types.ts'

/** What travels to the host of a sync journal. */
export type JournalCommand =
  | { kind: 'query' | 'run'; sql: string; params?: SqlValue[] }
  | { kind: 'execute'; sql: string }
  | { kind: 'begin' | 'commit' | 'rollback' }
  /** Runs statements and commits. The whole transaction, if it begins with them. */
  | { kind: 'finish'; begins: boolean; statements: readonly Statement[] }

/** Throws "journal_invalid_command" unless the command is admissible. */
export type JournalCommandGuard = (command: unknown) => void

const LONGEST_SQL = 262_144
const MOST_PARAMETERS = 1024

const SETTINGS = ['PRAGMA foreign_keys = ON', 'PRAGMA synchronous = FULL']
const SAVEPOINT = /^(SAVEPOINT|RELEASE SAVEPOINT|ROLLBACK TO SAVEPOINT) sp_[1-9][0-9]*$/
const DATA_STATEMENT = {
  // The second half has to match in this very spelling.
  query: /^(?:[Ss][Ee][Ll][Ee][Cc][Tt]\s|PRAGMA (?:foreign_keys|synchronous)$)/,
  run: /^(?:INSERT|UPDATE|DELETE)\s/i,
}

/** Admits single data statements and, word for word, the given schema scripts. */
export function createJournalCommandGuard(schemaScripts: readonly string[]): JournalCommandGuard {
  const scripts = new Set(schemaScripts)
  return (command) => {
    if (!isAdmissible(command, scripts)) throw new Error('journal_invalid_command')
  }
}

function isAdmissible(command: unknown, scripts: ReadonlySet<string>): boolean {
  if (typeof command !== 'object' || command === null) return false
  const { kind, sql, params } = command as Record<string, unknown>
  if (kind === 'begin' || kind === 'commit' || kind === 'rollback') return true
  if (kind === 'finish') return areStatements((command as Record<string, unknown>).statements)
  if (typeof sql !== 'string' || sql.length > LONGEST_SQL || sql.includes('\0')) return false
  const text = sql.trim()
  if (kind === 'execute') return scripts.has(sql) || SETTINGS.includes(text) || SAVEPOINT.test(text)
  if (kind !== 'query' && kind !== 'run') return false
  return DATA_STATEMENT[kind].test(text) && isSingleStatement(text) && areParameters(params)
}

const areStatements = (statements: unknown) =>
  Array.isArray(statements) &&
  statements.every((statement) => isAdmissible({ ...(statement as object), kind: 'run' }, new Set()))

function isSingleStatement(text: string): boolean {
  for (let position = 0; position < text.length; position++) {
    const character = text[position]!
    if (character === '[' || character === '"' || character === "'" || character === '`') {
      const end = endOfQuoted(text, position, character === '[' ? ']' : character)
      if (end < 0) return false
      position = end
    } else if (text.startsWith('--', position) || text.startsWith('/*', position)) {
      return false
    } else if (character === ';') {
      return text.slice(position + 1).trim() === ''
    }
  }
  return true
}

/** Returns where the quoted text that begins at `start` ends, or -1. A doubled closing character doesn't end it. */
function endOfQuoted(text: string, start: number, closing: string): number {
  let end = text.indexOf(closing, start + 1)
  while (end >= 0 && closing !== ']' && text[end + 1] === closing) end = text.indexOf(closing, end + 2)
  return end
}

function areParameters(params: unknown): boolean {
  if (params === undefined) return true
  if (!Array.isArray(params) || params.length > MOST_PARAMETERS) return false
  return params.every((value) => value === null || typeof value === 'string' || Number.isFinite(value))
}
