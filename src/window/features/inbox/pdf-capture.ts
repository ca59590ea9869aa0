import { normalizeUrl } from '#shared/urls/index.ts'
import { pdfCaptureActions } from './capture-actions.ts'
import {
  classified,
  type CapturePreview,
  type CaptureSource,
  type ClassifiedCapture,
  type PdfCapture,
} from './capture-types.ts'
import { lastSegment } from './references.ts'

const isPdf = (reference: string) => /\.pdf(?:[?#].*)?$/i.test(reference.slice(reference.lastIndexOf('\n') + 1))

function fileUrl(path: string): string {
  const segments = path
    .replaceAll('\\', '/')
    .replace(/^(?!\/)/, '/')
    .split('/')
  // A lone half of a character can't be encoded.
  return `file://${segments.map((segment) => encodeURIComponent(segment.replace(/\p{Surrogate}/gu, '\uFFFD'))).join('/')}`
}

function detectPdf(text: string, source: CaptureSource = 'clipboard'): PdfCapture | null {
  const reference = text.trim()
  const name = lastSegment(reference)
  if (!isPdf(reference) && !isPdf(name)) return null
  const isWeb = /^https?:\/\//i.test(reference)
  const sourceUrl = isWeb
    ? (normalizeUrl(reference) ?? reference)
    : /^file:\/\//i.test(reference)
      ? reference
      : fileUrl(reference)
  const fileName = name || 'Captured PDF.pdf'
  return {
    kind: 'pdf',
    source,
    rawInput: text,
    canonicalId: sourceUrl,
    capturedAt: new Date().toISOString(),
    sourceUrl,
    ...(isWeb ? {} : { filePath: reference }),
    fileName,
    mimeType: 'application/pdf',
    pdfTitle:
      fileName
        .replace(/\.pdf$/i, '')
        .replace(/[-_]+/g, ' ')
        .trim() || 'Captured PDF',
    previewRef: 'pdf:first-page-placeholder',
    textLayerStatus: 'unknown',
    ocrStatus: 'not_requested',
  }
}

export function capturePdf(text: string, source: CaptureSource): ClassifiedCapture | null {
  const pdf = detectPdf(text, source)
  if (!pdf) return null
  const { sourceUrl, fileName, previewRef, textLayerStatus, ocrStatus } = pdf
  const preview: CapturePreview = {
    type: 'pdf',
    title: pdf.pdfTitle,
    subtitle: 'PDF',
    detail: sourceUrl,
    badges: ['PDF'],
    description: 'PDF capture',
    sourceUrl,
    mediaType: 'pdf',
    fileName,
    fileType: 'pdf',
    previewRef,
    textLayerStatus,
    ocrStatus,
  }
  return classified(pdf, preview, pdfCaptureActions(pdf))
}
