import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import type { PathQuestion } from '#shared/channels/protocol.ts'
import { withExtension } from '#shared/paths/index.ts'
import type { Desktop, FileFilter } from '../types.ts'
import { isMissing, runProgram } from './programs.ts'

export interface DialogOptions {
  /** The X window that a dialog belongs to. */
  parentWindow?(): number | undefined
  /** Asks the user for a path if the desktop has no dialog for this. */
  choosePath?(question: PathQuestion): Promise<string | null>
  log(line: string): void
}

type SaveOptions = Parameters<Desktop['dialogs']['saveFile']>[0]
type Question = Parameters<Desktop['dialogs']['ask']>[0]

interface Answer {
  accepted: boolean
  text: string
}

export function createDialogs({
  parentWindow,
  choosePath,
  log,
}: DialogOptions): Desktop['dialogs'] & { close(): void } {
  const closing = new AbortController()

  /** null when no dialog can be shown. */
  async function show(args: string[]): Promise<Answer | null> {
    const parent = parentWindow?.()
    const all = parent ? ['--modal', `--attach=${parent}`, ...args] : args
    try {
      const { stdout } = await runProgram('zenity', all, { signal: closing.signal })
      return { accepted: true, text: withoutNewline(stdout) }
    } catch (error) {
      if (closing.signal.aborted) return null
      if (isMissing(error)) {
        log('[Desktop] No dialogs of the desktop: zenity is not installed')
        return null
      }
      const { code, stdout, stderr } = error as { code?: unknown; stdout?: string; stderr?: string }
      if (/cannot open display/i.test(stderr ?? '')) {
        log('[Desktop] No dialogs of the desktop: there is no display')
        return null
      }
      // 1 is the user's cancel, everything else a fault.
      if (code !== 1) log(`[Desktop] Dialog failed: ${stderr?.trim() || String(error)}`)
      return { accepted: false, text: withoutNewline(stdout ?? '') }
    }
  }

  async function choose(question: PathQuestion, args: string[]): Promise<string | null> {
    const answer = await show([
      '--file-selection',
      `--title=${question.title}`,
      `--filename=${question.start}`,
      ...args,
    ])
    if (!answer && choosePath && !closing.signal.aborted) return choosePath(question)
    return answer?.accepted && answer.text ? answer.text : null
  }

  async function ask({ title, message, detail, buttons, defaultId = 0, cancelId = 0 }: Question): Promise<number> {
    const text = detail ? `${message}\n\n${detail}` : message
    const texts = [`--title=${title}`, `--text=${text}`, '--no-markup']
    if (buttons.length < 2) {
      await show(['--info', ...texts, `--ok-label=${buttons[0] ?? 'OK'}`])
      return 0
    }
    const accept = defaultId === cancelId ? buttons.findIndex((_, index) => index !== cancelId) : defaultId
    const others = buttons.filter((_, index) => index !== accept && index !== cancelId)
    const answer = await show([
      '--question',
      ...texts,
      `--ok-label=${buttons[accept]}`,
      `--cancel-label=${buttons[cancelId]}`,
      ...(defaultId === cancelId ? ['--default-cancel'] : []),
      ...others.map((label) => `--extra-button=${label}`),
    ])
    if (answer?.accepted) return accept
    // A further button answers like cancel, but names itself.
    const other = answer?.text ? buttons.indexOf(answer.text) : -1
    return other >= 0 ? other : cancelId
  }

  /** The dialog asks before a file is replaced, but knows only the typed name, not the one with its extension. */
  async function saveFile({ title, name, filter }: SaveOptions): Promise<string | null> {
    const extensions = extensionsOf(filter)
    for (let start = join(homedir(), name); ;) {
      const path = await choose({ kind: 'save', title, start, extensions }, [
        '--save',
        '--confirm-overwrite',
        filterArgument(filter),
      ])
      const full = path && withExtension(path, extensions)
      if (!full || full === path || !existsSync(full)) return full
      const message = `“${basename(full)}” already exists.`
      if ((await ask({ title: 'Replace the file?', message, buttons: ['Cancel', 'Replace'] })) === 1) return full
      start = full
    }
  }

  return {
    // The end "/" opens the folder itself instead of selecting it in the one above.
    chooseFolder: ({ title, button, start = homedir() }) =>
      choose({ kind: 'folder', title, button, start: join(start, '/') }, ['--directory']),
    chooseFile: ({ title, filters = [], start = homedir() }) =>
      choose(
        { kind: 'file', title, start: join(start, '/'), extensions: extensionsOf(filters[0]) },
        filters.map(filterArgument),
      ),
    saveFile,
    ask,
    close: () => closing.abort(),
  }
}

/** Paths may end in a space, so only the line's own end goes. */
const withoutNewline = (text: string) => text.replace(/\n$/, '')

const extensionsOf = (filter?: FileFilter) => (filter?.extensions.includes('*') ? undefined : filter?.extensions)

function filterArgument({ name, extensions }: FileFilter): string {
  const patterns = extensions.flatMap((extension) =>
    extension === '*' ? ['*'] : [...new Set([`*.${extension.toLowerCase()}`, `*.${extension.toUpperCase()}`])],
  )
  return `--file-filter=${name} | ${patterns.join(' ')}`
}
