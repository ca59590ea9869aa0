import { Decoration, WidgetType } from '@codemirror/view'
import { decodeEntities } from '../inline/entities.ts'
import { dimmedSyntax, isLineRangeRevealed, type LineContext } from '../live-preview/index.ts'
import { parseIframeLine } from './iframe-line.ts'

const iframeAllowedHosts = [
  'youtube.com',
  'www.youtube.com',
  'youtube-nocookie.com',
  'www.youtube-nocookie.com',
  'youtu.be',
  'vimeo.com',
  'player.vimeo.com',
  'codepen.io',
  'codesandbox.io',
  'figma.com',
  'www.figma.com',
  'loom.com',
  'www.loom.com',
  'spotify.com',
  'open.spotify.com',
  'twitter.com',
  'x.com',
  'github.com',
  'gist.github.com',
]

export function isAllowedIframeSource(src: string): boolean {
  let url: URL
  try {
    url = new URL(src)
  } catch {
    console.warn('[iframeUtils] URL parsing failed')
    return false
  }
  // An address such as javascript://www.youtube.com/ has an allowed host, too.
  if (url.protocol !== 'https:' && url.protocol !== 'http:') return false
  return iframeAllowedHosts.some((host) => url.hostname === host || url.hostname.endsWith(`.${host}`))
}

const hostOf = (src: string) => {
  try {
    return new URL(src).hostname || src
  } catch {
    return src
  }
}

/** A player of a known service, or a notice in place of any other page. */
export class IframeWidget extends WidgetType {
  readonly src: string
  readonly title: string
  constructor(src: string, title = 'Embedded content') {
    super()
    this.src = src
    this.title = title
  }
  override eq(other: IframeWidget) {
    return other.src === this.src
  }
  override toDOM() {
    const container = document.createElement('div')
    container.className = 'cm-iframe-container'
    const src = decodeEntities(this.src)
    if (!isAllowedIframeSource(src)) {
      const notice = document.createElement('div')
      notice.className = 'cm-iframe-blocked'
      const icon = document.createElement('span')
      icon.className = 'cm-iframe-blocked-icon'
      icon.textContent = '🔒'
      notice.append(icon, `Iframe blocked for security: ${hostOf(src)}`)
      container.append(notice)
      return container
    }
    const frame = document.createElement('iframe')
    frame.className = 'cm-iframe-preview'
    frame.title = decodeEntities(this.title)
    frame.loading = 'lazy'
    frame.allow = 'accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture'
    frame.allowFullscreen = true
    frame.setAttribute('sandbox', 'allow-scripts allow-same-origin allow-popups allow-presentation')
    frame.src = src
    container.append(frame)
    return container
  }
  override ignoreEvent() {
    return false
  }
}

export function decorateIframeLine(line: LineContext): boolean {
  const tag = parseIframeLine(line.text)
  if (!tag) return false
  const { lineStart: from, lineEnd: to, decorations } = line
  if (isLineRangeRevealed(line, from, to)) {
    decorations.push({ from, to, decoration: dimmedSyntax, priority: 5, overlap: true })
  } else {
    const decoration = Decoration.replace({ widget: new IframeWidget(tag.src, tag.title) })
    decorations.push({ from, to, decoration, priority: 5 })
  }
  return true
}
