interface ExcalidrawModalProps {
  /** None: closed. */
  filePath: string | null
  onClose(): void
}

export const ExcalidrawModal = (_props: ExcalidrawModalProps) => null
