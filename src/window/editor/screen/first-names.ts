import { linkName } from '#core/note-files/note-names.ts'
import { openEditorRegistry, type FileOperationResult } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { pathAfterMove, pathBaseName } from '#shared/paths/index.ts'

interface FirstLink {
  target: string
  notePath(): string
  stop(): void
}

/** The link for which a note was created, by the note's path, until the user has named the note. */
const firstLinks = new Map<string, FirstLink>()

/** Changes the link when the user gives the new note its first name. */
export function awaitFirstName(newPath: string, target: string, notePath: string): void {
  let path = notePath
  const stop = openEditorRegistry.register({
    path: () => path,
    pause() {},
    flush: async () => {},
    rename: (from, to) => void (path = pathAfterMove(path, from, to)),
  })
  firstLinks.set(newPath, { target, notePath: () => path, stop })
}

/** The link for which this note was made, while the user has not named the note. */
export function firstLinkOf(path: string): { target: string; notePath: string } | undefined {
  const link = firstLinks.get(path)
  return link && { target: link.target, notePath: link.notePath() }
}

/** The length of the words behind the bar is limited: where links are left open, each search for an end would go on. */
const LINK = /\[\[([^[\]|\n]+)(?=(?:\|[^\]\n]{0,1000})?\]\])/g

/** Links to the target get the new name; folder, heading and shown text stay. */
export function renameLinks(text: string, target: string, name: string): string {
  const renamed = target.slice(0, target.lastIndexOf('/') + 1) + name
  return text.replace(LINK, (link, written: string) => {
    const named = written.trimStart()
    // A heading may follow; in tables, the pipe behind the name has a backslash before it.
    const isTarget = named.startsWith(target) && /^(?:#|\s*\\?$)/.test(named.slice(target.length))
    return isTarget ? link.replace(target, () => renamed) : link
  })
}

/** Called when the user has named the note. If the user kept its name, both paths are the same. */
export async function giveFirstName(path: string, newPath: string): Promise<void> {
  const link = firstLinks.get(path)
  if (!link) return
  firstLinks.delete(path)
  try {
    if (newPath === path) return
    const name = linkName(pathBaseName(newPath))
    await notesController.rewrite(link.notePath(), (text) => renameLinks(text, link.target, name))
  } catch (error) {
    console.error('[Editor] Error renaming the link to a new note:', error)
    uiController.showToast('The note has its name, but the link to it could not be changed', 'error')
  } finally {
    link.stop()
  }
}

/** Gives a note the name that the user has typed for it, and has the link follow for which the note was created. */
export async function nameNote(path: string, title: string): Promise<FileOperationResult> {
  const named = await notesController.giveName(path, title)
  if (named.success) void giveFirstName(path, named.newPath ?? path)
  return named
}
