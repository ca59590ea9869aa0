export type CaptureKind = 'url' | 'text' | 'code' | 'image' | 'pdf'
export type CaptureSource = 'clipboard' | 'quick_capture' | 'share_sheet'

interface CaptureBase {
  source: CaptureSource
  rawInput: string
  /** The same for the same thing on every device: captures are folded, and synced, by it. */
  canonicalId: string
  capturedAt: string
}

export interface UrlCapture extends CaptureBase {
  kind: 'url'
  sourceUrl: string
}

export interface TextCapture extends CaptureBase {
  kind: 'text'
  text: string
  lineCount: number
}

export interface CodeCapture extends CaptureBase {
  kind: 'code'
  text: string
  language: string | null
  lineCount: number
  detectionReasons: string[]
}

export interface ImageCapture extends CaptureBase {
  kind: 'image'
  imageRef: string
  fileName: string
  fileType: string
  fileSizeBytes: null
  mimeType: string
  width: null
  height: null
  previewRef: string | null
  safeToPreview: boolean
  ocr: { status: 'not_started'; provider: null }
}

export interface PdfCapture extends CaptureBase {
  kind: 'pdf'
  sourceUrl: string
  filePath?: string
  fileName: string
  mimeType: 'application/pdf'
  pdfTitle: string
  previewRef: 'pdf:first-page-placeholder'
  textLayerStatus: 'unknown'
  ocrStatus: 'not_requested'
}

export type Capture = UrlCapture | TextCapture | CodeCapture | ImageCapture | PdfCapture

/** What a capture's card shows. */
export interface CapturePreview {
  type: CaptureKind
  title: string
  subtitle: string
  detail: string
  badges: string[]
  description?: string
  sourceUrl?: string
  thumbnailUrl?: string
  faviconUrl?: string
  mediaType?: string
  mediaProvider?: string
  mediaId?: string
  language?: string
  snippet?: string
  lineCount?: number
  fileName?: string
  fileType?: string
  previewRef?: string
  textLayerStatus?: string
  ocrStatus?: string
}

export interface CaptureAction {
  id: string
  label: string
  icon: string
  placement: 'primary' | 'secondary' | 'overflow'
  promotionTarget?: 'note' | 'task'
  /** Shown, but not to be used. */
  disabled?: boolean
}

/** A capture as it is stored. */
export interface InboxCapture {
  id: string
  kind: CaptureKind
  title: string
  object: Capture
  preview: CapturePreview
  actions: CaptureAction[]
  sourceLabel: string
  /** What the capture was taken from; empty for text and code. */
  sourceUrl: string
  /** The local time at which it was seen last. */
  capturedAt: string | null
  promotedNotePath: string | null
  promotedTaskId: string | null
  updatedAt: number
}

export interface ClassifiedCapture {
  object: Capture
  preview: CapturePreview
  actions: CaptureAction[]
  title: string
  canonicalId: string
  /** The note into which quick capture has written it. */
  notePath?: string
}

export const classified = (object: Capture, preview: CapturePreview, actions: CaptureAction[]): ClassifiedCapture => ({
  object,
  preview,
  actions,
  title: preview.title,
  canonicalId: object.canonicalId,
})
