import { requireAppBridge } from '#core/runtime/index.ts'
import type { UrlMetadata } from '#shared/channels/assistant.ts'
import { normalizeUrl } from '#shared/urls/index.ts'
import { captureActions } from './capture-actions.ts'
import {
  classified,
  type CapturePreview,
  type CaptureSource,
  type ClassifiedCapture,
  type UrlCapture,
} from './capture-types.ts'
import { containsSecret } from './secrets.ts'

const hostOf = (url: URL) => url.hostname.replace(/^www\./, '')

/** A title for a page without one: "my page - example.com". */
export function hostLabelOf(url: string): string {
  if (!URL.canParse(url)) return 'Captured URL'
  const parsed = new URL(url)
  const last = parsed.pathname.split('/').findLast(Boolean) ?? ''
  const name = last
    .replace(/\.[a-z0-9]+$/i, '')
    .replace(/[-_]+/g, ' ')
    .trim()
  return [name, hostOf(parsed)].filter(Boolean).join(' - ') || 'Captured URL'
}

/** Null for links with a password or key, too: they are not filed. */
export function detectUrl(text: string, source: CaptureSource = 'clipboard'): UrlCapture | null {
  const url = normalizeUrl(text)
  if (!url || containsSecret(text)) return null
  return { kind: 'url', source, rawInput: text, canonicalId: url, sourceUrl: url, capturedAt: new Date().toISOString() }
}

function urlCapturePreview({ sourceUrl }: UrlCapture, page: UrlMetadata): CapturePreview {
  const url = new URL(sourceUrl)
  const domain = page.domain || hostOf(url)
  const isYouTube = page.mediaProvider === 'youtube'
  return {
    type: 'url',
    title: page.title || hostLabelOf(sourceUrl),
    subtitle: isYouTube ? `${hostOf(url)} - ${page.mediaType || 'video'}` : domain,
    detail: page.description || sourceUrl,
    badges: [page.mediaType, isYouTube ? 'YouTube' : page.mediaProvider, domain].filter((badge) => !!badge) as string[],
    description: page.description ?? undefined,
    sourceUrl,
    thumbnailUrl: page.imageUrl ?? (page.mediaType === 'image' ? sourceUrl : undefined),
    faviconUrl: page.faviconUrl ?? undefined,
    mediaType: page.mediaType ?? undefined,
    mediaProvider: page.mediaProvider ?? undefined,
    mediaId: page.mediaId ?? undefined,
  }
}

const UNKNOWN_PAGE: UrlMetadata = {
  title: null,
  description: null,
  domain: null,
  imageUrl: null,
  faviconUrl: null,
  mediaProvider: null,
  mediaId: null,
  mediaType: null,
}

/** A host that is refused must not be asked for an icon either, so nothing is known of it. */
const lookUp = (url: string): Promise<UrlMetadata> =>
  requireAppBridge()
    .lookupUrlMetadata(url)
    .catch(() => UNKNOWN_PAGE)

export async function captureUrl(
  text: string,
  source: CaptureSource = 'clipboard',
  lookUpPage = lookUp,
): Promise<ClassifiedCapture> {
  const object = detectUrl(text, source)
  if (!object) throw new Error('Invalid URL capture input')
  const preview = urlCapturePreview(object, await lookUpPage(object.sourceUrl))
  return classified(object, preview, captureActions(preview))
}
