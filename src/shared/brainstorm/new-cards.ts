import { newWordsIn } from '#shared/notes/index.ts'
import type { BrainstormNode } from './board.ts'
import { parseBoard, serializeBoard } from './board-text.ts'
import { isSame } from './merge-boards.ts'
import { withoutAbsent, withSoundLinks } from './normalize-board.ts'

/**
 * Returns a board with the cards that were added since, and of changed ones only the new words. Returns an empty text if
 * there are none, and null if the texts can't be read or compared.
 */
export function newCardsIn(text: string, older: string): string | null {
  const [board, before] = [text, older].map((stored) => parseBoard(stored, null))
  if (!board || !before) return null
  const cards = new Map(before.nodes.map((node) => [node.id, node]))
  const edges = new Set(before.edges.map(({ id }) => id))
  const nodes: BrainstormNode[] = []
  for (const node of board.nodes) {
    const old = cards.get(node.id)
    const [title, words] = [
      newWordsIn(node.title ?? '', old?.title ?? ''),
      newWordsIn(node.text ?? '', old?.text ?? ''),
    ]
    if (title === null || words === null) return null
    const ref = isSame(node.ref, old?.ref) ? undefined : node.ref
    const changed = { ...node, title: title.trim() || undefined, text: words.trim() || undefined, ref }
    if (!old) nodes.push(node)
    else if (title || words || ref) nodes.push(withoutAbsent(changed as BrainstormNode))
  }
  if (nodes.length === 0) return ''
  return serializeBoard(
    withSoundLinks({ ...board, nodes, edges: board.edges.filter(({ id }) => !edges.has(id)) }),
    null,
  )
}
