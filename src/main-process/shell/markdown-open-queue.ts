import { type Stats, statSync } from 'node:fs'
import { extname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

const MARKDOWN_FILE_EXTENSIONS = ['.md', '.markdown']

/** Returns null for a path that can't be read, since a bad argument must not end the start. */
function statusOf(path: string): Stats | null {
  try {
    return statSync(path)
  } catch {
    return null
  }
}

/** File managers pass URLs such as file:///home/me/A%20note.md. */
export function pathOf(argument: string, workingFolder: string): string | null {
  if (!argument || argument.startsWith('-')) return null
  if (!/^file:/i.test(argument)) return resolve(workingFolder, argument)
  try {
    return fileURLToPath(argument)
  } catch {
    return null
  }
}

/** Returns the absolute path if the argument is an existing folder. */
function resolveFolderArgument(argument: string, workingFolder: string): string | null {
  const path = pathOf(argument, workingFolder)
  return path && statusOf(path)?.isDirectory() ? path : null
}

export const isMarkdownFile = (path: string): boolean => MARKDOWN_FILE_EXTENSIONS.includes(extname(path).toLowerCase())

/** Returns the absolute path if the argument is an existing Markdown file. */
function resolveMarkdownArgument(argument: string, workingFolder = process.cwd()): string | null {
  const path = pathOf(argument, workingFolder)
  if (!path || !isMarkdownFile(path)) return null
  return statusOf(path)?.isFile() ? path : null
}

/** The note or folder of notes that an argument names. */
export const resolveTarget = (argument: string, cwd: string) =>
  resolveMarkdownArgument(argument, cwd) ?? resolveFolderArgument(argument, cwd)

type Resolve = (argument: string) => string | null

const keyOf = (path: string, platform: string) => (platform === 'win32' ? path.toLocaleLowerCase('en-US') : path)

function collectMarkdownFiles(
  args: string[],
  resolveCandidate: Resolve = resolveMarkdownArgument,
  platform: string = process.platform,
): string[] {
  const files = new Map<string, string>()
  for (const argument of args) {
    const path = resolveCandidate(argument)
    if (path) files.set(keyOf(path, platform), path)
  }
  return [...files.values()]
}

export interface MarkdownOpenQueueOptions {
  /** Returns true if the page received the files. */
  deliver(paths: string[]): boolean
  onOpenRequested?: () => void
  platform?: string
}

/** Files that the system passes to the program wait here until the main window's page is ready for them. */
export function createMarkdownOpenQueue({
  deliver,
  onOpenRequested,
  platform = process.platform,
}: MarkdownOpenQueueOptions) {
  const pending = new Map<string, string>()
  let rendererReady = false

  function flush(): boolean {
    if (!rendererReady || !pending.size || !deliver([...pending.values()])) return false
    pending.clear()
    return true
  }

  return {
    enqueue(args: string[], resolveCandidate?: Resolve): string[] {
      const accepted = collectMarkdownFiles(args, resolveCandidate, platform)
      if (!accepted.length) return []
      for (const path of accepted) pending.set(keyOf(path, platform), path)
      onOpenRequested?.()
      flush()
      return accepted
    },
    markRendererReady(): boolean {
      rendererReady = true
      return flush()
    },
    markRendererLoading() {
      rendererReady = false
    },
    pendingPaths: () => [...pending.values()],
  }
}
