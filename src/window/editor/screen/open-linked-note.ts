import { notesController } from '#core/controllers/index.ts'
import { vaultTree } from '#core/stores/index.ts'
import { say } from '#core/ui/index.ts'

/** A link names a note, with or without folders; one that isn't there yet is offered. */
export function openLinkedNote(target: string, beside = false): void {
  const name = target.split('#')[0]!.trim()
  if (!name) return
  const found = vaultTree.getState().index?.findNamed(name)
  if (found) return notesController.open(found.path, beside, 'wikilink')
  const run = () => void notesController.create({ title: name, content: '', open: true, source: 'wikilink' })
  say('info', `There is no note "${name}" yet`, { label: 'Create', run })
}
