import { Decoration, WidgetType } from '@codemirror/view'
import { shellController } from '#core/platform/shell-controller.ts'
import { isLineRangeRevealed, type LineContext } from '../live-preview/index.ts'

const videoLine = /^\s*(https?:\/\/(?:(?:www\.)?youtube\.com\/(?:watch\?v=|shorts\/)|youtu\.be\/)\S*)\s*$/
const videoId = /(?:watch\?v=|youtu\.be\/|\/embed\/|\/shorts\/)([\w-]{11})/
const playBadge =
  '<svg viewBox="0 0 68 48" width="68" height="48" aria-hidden="true"><rect width="68" height="48" rx="12" fill="#f00"/>' +
  '<path d="M27 14v20l18-10z" fill="#fff"/></svg>'

export const youTubeVideoIdOf = (link: string): string | null => videoId.exec(link)?.[1] ?? null

/** A picture of the video; a press opens the video outside of the application. */
export class YouTubeThumbnailWidget extends WidgetType {
  readonly video: string
  readonly link: string
  constructor(video: string, link: string) {
    super()
    this.video = video
    this.link = link
  }
  override eq(other: YouTubeThumbnailWidget) {
    return other.video === this.video
  }
  override toDOM() {
    const container = document.createElement('div')
    container.className = 'cm-yt-thumbnail-container'
    const image = document.createElement('img')
    image.className = 'cm-yt-thumbnail-img'
    image.loading = 'lazy'
    image.alt = 'YouTube video'
    image.src = `https://img.youtube.com/vi/${this.video}/hqdefault.jpg`
    const play = document.createElement('span')
    play.className = 'cm-yt-thumbnail-play'
    play.innerHTML = playBadge
    container.append(image, play)
    container.addEventListener('mousedown', (event) => {
      if (event.button !== 0) return
      event.preventDefault()
      event.stopPropagation()
      void shellController.openExternal(this.link)
    })
    return container
  }
  override ignoreEvent(event: Event) {
    return event.type === 'mousedown'
  }
}

const link = Decoration.mark({ class: 'cm-md-link' })

export function decorateYouTubeLine(line: LineContext): boolean {
  const address = videoLine.exec(line.text)?.[1]
  if (!address) return false
  const { lineStart, lineEnd, decorations } = line
  const id = youTubeVideoIdOf(address)
  if (isLineRangeRevealed(line, lineStart, lineEnd)) {
    const from = lineStart + line.text.indexOf('http')
    decorations.push({ from, to: from + address.length, decoration: link, priority: 5, overlap: true })
  } else if (id) {
    const decoration = Decoration.replace({ widget: new YouTubeThumbnailWidget(id, address) })
    decorations.push({ from: lineStart, to: lineEnd, decoration, priority: 5 })
  }
  return true
}
