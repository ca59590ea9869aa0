import { backticksAround, serializeFrontMatter, type FrontMatterFields } from '#shared/markdown/index.ts'
import { captureSourceLabel } from './capture-from-row.ts'
import type { Capture, CapturePreview, InboxCapture } from './capture-types.ts'
import { isAddress } from './references.ts'
import { codeName, codeTitle, textInLine, textTitle } from './text-capture.ts'
import { hostLabelOf } from './url-capture.ts'

function fieldsOf(object: Capture, preview: CapturePreview): FrontMatterFields {
  switch (object.kind) {
    case 'url':
      return {
        source_url: object.sourceUrl,
        canonical_url: object.canonicalId,
        media_type: preview.mediaType,
        media_provider: preview.mediaProvider,
        media_id: preview.mediaId,
      }
    case 'code':
      return {
        source_capture_type: 'code',
        language: object.language ?? undefined,
        line_count: object.lineCount,
      }
    case 'text':
      return { source_capture_type: 'text', line_count: object.lineCount }
    case 'image':
      return {
        source_type: 'image',
        image_ref: object.imageRef,
        canonical_ref: object.canonicalId,
        file_name: object.fileName,
        file_type: object.fileType,
        mime_type: object.mimeType,
        ocr_status: object.ocr?.status,
      }
    case 'pdf':
      return {
        capture_type: 'pdf',
        source_url: object.sourceUrl,
        canonical_url: object.canonicalId,
        file_path: object.filePath,
        file_name: object.fileName,
        file_type: 'pdf',
        mime_type: object.mimeType,
        pdf_title: object.pdfTitle,
        pdf_text_layer_status: object.textLayerStatus,
        ocr_status: object.ocrStatus,
      }
  }
}

function linesOf(object: Capture, { title, description }: CapturePreview): string[] {
  const from = `Captured from: ${captureSourceLabel(object.source)}`
  switch (object.kind) {
    case 'url': {
      const about = description ? [description, ''] : []
      return [`# ${title}`, '', ...about, `Source: ${object.sourceUrl}`, from]
    }
    case 'code': {
      const fence = backticksAround(object.text, 3)
      const head = [`# ${codeTitle(object)}`, '', from, `Lines: ${object.lineCount}`, '']
      return [...head, fence + (object.language ?? ''), object.text, fence]
    }
    case 'text':
      return [`# ${textTitle(object.text)}`, '', from, `Lines: ${object.lineCount}`, '', '## Text', '', object.text]
    case 'image': {
      const { imageRef, fileName } = object
      const image = isAddress(imageRef) ? `![${fileName || 'Image capture'}](${imageRef})` : `![[${imageRef}]]`
      return [`# ${title}`, '', image, '', `Source image: ${imageRef}`, from, 'OCR: not run yet']
    }
    case 'pdf': {
      const states = [`Text layer: ${object.textLayerStatus}`, `OCR: ${object.ocrStatus}`]
      const sections = ['', '## Key pages', '', '## Notes', '', '## Follow-ups']
      return [`# ${title}`, '', `Source: ${object.sourceUrl}`, from, ...states, ...sections]
    }
  }
}

/** The text of the note that a capture becomes. */
export function promotionNoteContent({ object, preview }: InboxCapture): string {
  const head = serializeFrontMatter({ source: 'inbox_capture', ...fieldsOf(object, preview) })
  return [head, ...linesOf(object, preview), ''].join('\n')
}

/** The text of the task that a capture becomes. */
export function promotionTaskText({ object, title }: InboxCapture): string {
  switch (object.kind) {
    case 'url':
      return `${title || hostLabelOf(object.sourceUrl)} ${object.sourceUrl}`.trim()
    case 'image':
      return `${title || object.fileName || 'Review image capture'} ${object.imageRef}`.trim()
    case 'pdf':
      return `Read ${title || object.fileName}`
    case 'text':
      return `Review text capture: ${textInLine(object.text)}`
    case 'code':
      return `Review ${codeName(object)}`
  }
}
