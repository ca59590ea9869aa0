import type { BuriedGem } from '#shared/channels/digest.ts'

interface BuriedGemsListProps {
  gems: readonly BuriedGem[]
  onOpenNote(path: string): void
}

export const BuriedGemsList = ({ gems, onOpenNote }: BuriedGemsListProps) =>
  gems.map(({ notePath, noteTitle, daysSinceModified }) => (
    <button key={notePath} type="button" className="row" onClick={() => onOpenNote(notePath)}>
      <span className="cut">{noteTitle}</span>
      <span className="number">untouched for {daysSinceModified}d</span>
    </button>
  ))
