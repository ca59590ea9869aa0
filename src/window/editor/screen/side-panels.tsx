import { noteParts, type NotePartProps } from './note-parts.ts'

/** The open panels share one column, so that the text keeps its width. */
export function SidePanels(note: NotePartProps) {
  const open = noteParts.beside.entries.filter(({ useIsOpen }) =>
    // All panels are registered before the first editor is shown, so their hooks keep their order.
    // oxlint-disable-next-line react/rules-of-hooks
    useIsOpen(),
  )
  return (
    open.length > 0 && (
      <aside className="note-panels" aria-label="About this note">
        {open.map(({ id, View }) => (
          <View key={id} {...note} />
        ))}
      </aside>
    )
  )
}
