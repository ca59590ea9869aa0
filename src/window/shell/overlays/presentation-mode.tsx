import { lazy } from 'react'

const SlideShow = lazy(async () => ({ default: (await import('./slide-show.tsx')).SlideShow }))

interface PresentationModeProps {
  /** The text of the note; none: closed. */
  content: string | null
  source: string
  onClose(): void
}

export const PresentationMode = ({ content, ...rest }: PresentationModeProps) =>
  content && <SlideShow content={content} {...rest} />
