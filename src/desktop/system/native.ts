import { closeSync, linkSync, lstatSync, openSync, renameSync, unlinkSync } from 'node:fs'
import { createRequire } from 'node:module'
import { getSystemErrorMap } from 'node:util'

const AT_FDCWD = -100
const RENAME_NOREPLACE = 1
const LOCK_EX = 2
const LOCK_NB = 4
const F_SETSIG = 10
const F_SETLEASE = 1024
const F_RDLCK = 0
const F_UNLCK = 2
const SIGURG = 23
const EAGAIN = 11

interface Native {
  renameat2(fromFolder: number, from: string, toFolder: number, to: string, flags: number): number
  flock(descriptor: number, operation: number): number
  fcntl(descriptor: number, command: number, argument: number): number
  malloc_trim(kept: number): number
  errno(): number
}

let loaded: Native | undefined

/** Loaded with the first call: most starts pass on their arguments and never need it. */
function native(): Native {
  if (loaded) return loaded
  const koffi = createRequire(import.meta.url)('koffi') as typeof import('koffi')
  const libc = koffi.load('libc.so.6')
  loaded = {
    renameat2: libc.func('int renameat2(int, const char *, int, const char *, unsigned int)'),
    flock: libc.func('int flock(int, int)'),
    fcntl: libc.func('int fcntl(int, int, int)'),
    malloc_trim: libc.func('int malloc_trim(size_t)'),
    errno: () => koffi.errno(),
  }
  return loaded
}

function systemError(errno: number, call: string, from: string, to: string): NodeJS.ErrnoException {
  const [code, text] = getSystemErrorMap().get(-errno) ?? ['UNKNOWN', 'unknown error']
  return Object.assign(new Error(`${code}: ${text}, ${call} '${from}' -> '${to}'`), {
    code,
    errno: -errno,
    syscall: call,
    path: from,
    dest: to,
  })
}

/**
 * Renames a file or folder and never replaces one: when `to` exists, the error has the code EEXIST
 * and nothing has changed.
 */
export function renameNoReplace(from: string, to: string): void {
  // C would end the path at the zero byte and rename something else.
  if (from.includes('\0') || to.includes('\0')) {
    throw Object.assign(new Error('The path holds a zero byte'), { code: 'ERR_INVALID_ARG_VALUE' })
  }
  const { renameat2, errno } = native()
  if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) === 0) return
  const error = systemError(errno(), 'rename', from, to)
  // Some network and user-space file systems don't know the flag.
  if (!['EINVAL', 'ENOSYS', 'ENOTSUP'].includes(error.code!)) throw error
  renameInSteps(from, to)
}

/** FAT and many user-space file systems have no hard links. */
const WITHOUT_LINKS = new Set(['EPERM', 'ENOSYS', 'ENOTSUP', 'EINVAL', 'EMLINK'])

/** For file systems without a rename that refuses to replace. */
export function renameInSteps(from: string, to: string, link = linkSync): void {
  if (!lstatSync(from).isDirectory()) {
    try {
      link(from, to)
      return unlinkSync(from)
    } catch (error) {
      const { code, syscall } = error as NodeJS.ErrnoException
      if (syscall !== 'link' || !WITHOUT_LINKS.has(code!)) throw error
    }
  }
  if (lstatSync(to, { throwIfNoEntry: false })) throw systemError(17, 'rename', from, to)
  // Should `to` appear just now, it is replaced if it is a file or an empty folder.
  renameSync(from, to)
}

/** False while another process holds the lock. The system frees it when the holder ends, however it ends. */
export function lockFile(descriptor: number): boolean {
  return native().flock(descriptor, LOCK_EX | LOCK_NB) === 0
}

/** Whether any process has the file open to write to it, as far as the disk can tell: it grants no lease on such a file. */
export function isOpenForWriting(path: string): boolean {
  const { fcntl, errno } = native()
  const descriptor = openSync(path, 'r')
  try {
    // Who opens the file just now waits for the lease to end. The signal that tells of it would end this process; this one doesn't.
    if (fcntl(descriptor, F_SETSIG, SIGURG) !== 0) return false
    if (fcntl(descriptor, F_SETLEASE, F_RDLCK) !== 0) return errno() === EAGAIN
    fcntl(descriptor, F_SETLEASE, F_UNLCK)
    return false
  } finally {
    closeSync(descriptor)
  }
}

/** The C library keeps freed memory for later, which for a process with many threads is much. */
export function returnFreedMemory(): void {
  native().malloc_trim(0)
}
