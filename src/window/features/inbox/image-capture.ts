import { vaultAssetUrl } from '#shared/asset-address.ts'
import { imageCaptureActions } from './capture-actions.ts'
import {
  classified,
  type CapturePreview,
  type CaptureSource,
  type ClassifiedCapture,
  type ImageCapture,
} from './capture-types.ts'
import { isAddress, lastSegment } from './references.ts'

const MIME_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  heic: 'image/heic',
  heif: 'image/heif',
  svg: 'image/svg+xml',
}

function referenceIn(text: string): string {
  const embed = /!\[\[([^\]|]+)/.exec(text)?.[1]
  const image = /!\[[^\][]*\]\(([^()]+)\)/.exec(text)?.[1]
  const reference = (embed ?? image?.trim().replace(/^<|>$/g, '') ?? text).trim()
  return isAddress(reference) ? reference : reference.replaceAll('\\', '/').replace(/^\.\//, '')
}

function previewOf(reference: string): string | null {
  // A drawing given as text could bring a script along.
  if (/^data:image\/svg/i.test(reference)) return null
  if (isAddress(reference)) return reference
  return /^(?:\/|[a-z]:\/)/i.test(reference) ? null : vaultAssetUrl(reference)
}

function detectImage(text: string, source: CaptureSource = 'clipboard'): ImageCapture | null {
  const imageRef = referenceIn(text)
  const name = lastSegment(imageRef)
  const mimeType = /^data:/i.test(imageRef)
    ? /^data:([^;,]*)/i.exec(imageRef)?.[1]?.toLowerCase()
    : MIME_TYPES[/\.([a-z]+)$/i.exec(name)?.[1]?.toLowerCase() ?? '']
  const fileType = Object.keys(MIME_TYPES).find((type) => MIME_TYPES[type] === mimeType)
  if (!mimeType || !fileType) return null
  const previewRef = previewOf(imageRef)
  return {
    kind: 'image',
    source,
    rawInput: text,
    canonicalId: imageRef,
    capturedAt: new Date().toISOString(),
    imageRef,
    fileName: name || 'image',
    fileType,
    fileSizeBytes: null,
    mimeType,
    width: null,
    height: null,
    previewRef,
    safeToPreview: previewRef !== null,
    ocr: { status: 'not_started', provider: null },
  }
}

export function captureImage(text: string, source: CaptureSource): ClassifiedCapture | null {
  const image = detectImage(text, source)
  if (!image) return null
  const { imageRef, fileName, fileType } = image
  const previewRef = image.previewRef ?? undefined
  const preview: CapturePreview = {
    type: 'image',
    title: fileName,
    subtitle: fileType.toUpperCase(),
    detail: imageRef,
    badges: [fileType, 'OCR ready later'],
    sourceUrl: imageRef,
    thumbnailUrl: previewRef,
    mediaType: 'image',
    fileName,
    fileType,
    previewRef,
  }
  return classified(image, preview, imageCaptureActions(image))
}
