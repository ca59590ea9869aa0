interface PresentationModeProps {
  /** The text of the note; none: closed. */
  content: string | null
  source: string
  onClose(): void
}

export const PresentationMode = (_props: PresentationModeProps) => null
