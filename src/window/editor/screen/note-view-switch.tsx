import { FileText } from 'lucide-react'
import { Segments } from '#core/ui/index.ts'
import { noteParts } from './note-parts.ts'

type NoteViews = typeof noteParts.views.entries

interface NoteViewSwitchProps {
  views: NoteViews
  /** Undefined while the text is shown. */
  shown: string | undefined
  onChoose(id: string): void
}

/** Switches between the text and the other views of the note. Hidden if there are no others. */
export const NoteViewSwitch = ({ views, shown = 'text', onChoose }: NoteViewSwitchProps) =>
  views.length > 0 && (
    <Segments
      label="How the note is shown"
      value={shown}
      choices={[
        { value: 'text', label: 'Editor view', icon: FileText },
        ...views.map(({ id, label, icon }) => ({ value: id, label, icon })),
      ]}
      onChange={onChoose}
      // The text takes the focus.
      waits
    />
  )
