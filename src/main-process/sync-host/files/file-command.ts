import { toVaultRelativePath } from '#shared/paths/index.ts'
import {
  FILE_REQUEST_FAILED,
  FOUNDATION_FILE_LIMITS,
  RECOVERY_FOLDER_PATTERN,
  type FileCommand,
} from '#shared/sync/binding/index.ts'

const LONGEST_PATH = 4096
const CONTROL = /[\u0000-\u001F\u007F]/

const PATHS: Record<FileCommand['kind'], readonly string[]> = {
  read: ['path'],
  readStable: ['path'],
  hashStable: ['path'],
  needsFolderKeys: ['path'],
  isBeingChanged: ['path'],
  awayDisks: ['path'],
  exists: ['path'],
  spell: ['path'],
  stat: ['path'],
  list: ['path'],
  mkdir: ['path'],
  create: ['path'],
  removeEmpty: ['path'],
  removeRecovery: ['path'],
  move: ['from', 'to'],
}

const WRITING: ReadonlySet<string> = new Set(['mkdir', 'create', 'move', 'removeEmpty', 'removeRecovery'])
export const isWriting = ({ kind }: FileCommand) => WRITING.has(kind)

export const refuse = (): never => {
  throw new Error(FILE_REQUEST_FAILED)
}

const isPath = (value: unknown) =>
  typeof value === 'string' && value.length >= 1 && value.length <= LONGEST_PATH && !CONTROL.test(value)

const isContent = (value: unknown) => value instanceof Uint8Array && value.length <= FOUNDATION_FILE_LIMITS.maxReadBytes

export const pathsOf = (command: FileCommand) => ('from' in command ? [command.from, command.to] : [command.path])

/** The end of the path alone would also match in a folder that only looks like ours. */
function isRecoveryFolder(root: string, path: string): boolean {
  return RECOVERY_FOLDER_PATTERN.exec(path)?.[0] === toVaultRelativePath(root, path)
}

/** Throws unless the command has exactly the fields of its kind. */
export function validateFileCommand(root: string, value: unknown): FileCommand {
  const command = (value ?? {}) as Record<string, unknown>
  const kind = command.kind as FileCommand['kind']
  if (typeof kind !== 'string' || !Object.hasOwn(PATHS, kind)) return refuse()
  const paths = PATHS[kind]
  const fields = ['kind', ...paths, ...(kind === 'create' ? ['bytes'] : [])]
  const isExact =
    Object.keys(command).length === fields.length && fields.every((field) => Object.hasOwn(command, field))
  if (!isExact || !paths.every((name) => isPath(command[name]))) refuse()
  if (kind === 'create' && !isContent(command.bytes)) refuse()
  if (kind === 'removeRecovery' && !isRecoveryFolder(root, command.path as string)) refuse()
  return command as unknown as FileCommand
}
