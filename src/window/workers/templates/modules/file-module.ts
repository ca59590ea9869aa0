import { pathBelow } from '#shared/paths/index.ts'
import { formatTemplateDate } from '../dates.ts'
import type { TemplateFileRef, TemplateWorkerContext } from '../messages.ts'
import { templateTagsOf } from '../note-tags.ts'
import type { ScriptOutput } from '../script-output.ts'
import { askWindow, tellWindow } from '../window-requests.ts'

/** Implements `tp.file`. Changes of notes are only reported to the window, which makes them after the run. */
export function tpFileModule(context: TemplateWorkerContext, output: ScriptOutput) {
  const { activeNotePath, activeNoteTitle, activeNoteContent, selection, vaultPath } = context
  const path = activeNotePath ?? ''
  const folder = path.slice(0, Math.max(path.lastIndexOf('/'), 0))

  function inVault(text: string): string {
    if (vaultPath === null) return text
    if (text === vaultPath) return ''
    return pathBelow(text, vaultPath) ?? text
  }
  const today = (format = 'YYYY-MM-DD') => formatTemplateDate(new Date(), format)
  const answered = async (...request: Parameters<typeof askWindow>) => (await askWindow(...request)).value
  const moveFile = (op: 'rename' | 'move') => (target: unknown) => {
    tellWindow({ type: 'side_effect', op, payload: String(target) })
    return ''
  }

  return {
    title: activeNoteTitle ?? path.slice(path.search(/(?<![^/\\])[^/\\]*$/)).replace(/\.(?:md|markdown)$/i, ''),
    tags: templateTagsOf(activeNoteContent),
    content: activeNoteContent ?? '',
    path: (relative = false) => (relative ? inVault(path) : path),
    folder: (absolute = false) => (absolute ? folder : inVault(folder)),
    creation_date: today,
    last_modified_date: today,
    selection: () => selection,
    cursor: (order: unknown = 0) => output.markCursor(Number(order)),
    cursor_append(content: unknown) {
      tellWindow({ type: 'side_effect', op: 'cursor_append', payload: { content: String(content ?? '') } })
      return ''
    },
    find_tfile: (name: unknown) => answered('file_find_tfile', String(name)),
    exists: (name: unknown) => answered('file_exists', String(name)),
    async include(name: unknown) {
      const included = (await answered('include', String(name))) as { output: string } | null
      return included?.output ?? ''
    },
    rename: moveFile('rename'),
    move: moveFile('move'),
    create_new(template: string | TemplateFileRef | null, filename?: string, openNew = false, parent?: string) {
      const payload = { op: 'create_new', template: template ?? '', filename, folder: parent, openNew } as const
      tellWindow({ type: 'side_effect', op: 'create_new', payload })
      return ''
    },
  }
}
