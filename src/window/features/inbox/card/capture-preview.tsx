import { FileText, Headphones, Link, Play } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { Icon, Skeleton } from '#core/ui/index.ts'
import { showPicture } from '#core/vault/index.ts'
import { videoPlayerUrl } from '#shared/urls/index.ts'
import type { InboxCapture } from '../capture-types.ts'
import { lineCountLabel } from '../text-capture.ts'
import styles from './card.module.css'
import { CodeLine } from './code-line.tsx'

interface PictureProps {
  url: string
  className?: string
  /** Shown when the picture can't be loaded. */
  children: ReactNode
}

function Picture({ url, className, children }: PictureProps) {
  const [isMissing, setMissing] = useState(false)
  if (isMissing) return children
  const start = (image: HTMLImageElement | null) => void (image && !image.src && showPicture(image, url))
  return (
    <img ref={start} className={className} alt="" loading="lazy" decoding="async" onError={() => setMissing(true)} />
  )
}

/** The site is not asked for its player before the user wants to see the video. */
function VideoPreview({ item: { title, preview }, id }: { item: InboxCapture; id: string }) {
  const [isPlaying, setPlaying] = useState(false)
  if (isPlaying)
    return (
      <iframe
        className={styles.picture}
        title={title}
        src={`${videoPlayerUrl(id)}&autoplay=1`}
        allow="accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture"
        sandbox="allow-scripts allow-same-origin allow-popups allow-presentation"
        allowFullScreen
      />
    )
  return (
    <button type="button" className={styles.video} aria-label={`Watch ${title} here`} onClick={() => setPlaying(true)}>
      {preview.thumbnailUrl && (
        <Picture url={preview.thumbnailUrl} className={styles.picture}>
          {null}
        </Picture>
      )}
      <i>
        <Icon of={Play} solid />
      </i>
    </button>
  )
}

const BARS = Array.from({ length: 19 }, (_, at) => 10 + ((7 * at) % 26))

const SoundPreview = () => (
  <div className={styles.wave}>
    <Icon of={Headphones} />
    {BARS.map((height, at) => (
      <i key={at} style={{ height }} />
    ))}
  </div>
)

const EXTENSIONS: Partial<Record<string, string>> = {
  css: 'css',
  html: 'html',
  javascript: 'js',
  json: 'json',
  python: 'py',
  ruby: 'rb',
  shell: 'sh',
  sql: 'sql',
  typescript: 'ts',
  yaml: 'yml',
}
const CODE_PREVIEW_LINES = 8
const TEXT_PREVIEW_LINES = 7

const textOf = ({ object, preview }: InboxCapture) => ('text' in object ? object.text : preview.snippet) ?? ''

function CodePreview({ item }: { item: InboxCapture }) {
  const { language, lineCount } = item.preview
  const lines = textOf(item).split('\n')
  const shown = lines.slice(0, CODE_PREVIEW_LINES)
  const more = (lineCount ?? 0) - shown.length
  return (
    <div className={styles.code}>
      <header>
        <i />
        <span>snippet.{EXTENSIONS[language ?? ''] ?? 'txt'}</span>
        <span className="end">{lineCountLabel(lineCount ?? lines.length)}</span>
      </header>
      <ol>
        {shown.map((line, at) => (
          <CodeLine key={at} text={line} />
        ))}
      </ol>
      {more > 0 && <small>+{more} more</small>}
    </div>
  )
}

function TextPreview({ item }: { item: InboxCapture }) {
  const written = textOf(item).split('\n', 200)
  const lines = written.filter((line) => line.trim()).slice(0, TEXT_PREVIEW_LINES)
  if (!lines.length) lines.push('Text capture')
  return (
    <div className={styles.sheet}>
      <header>
        <Icon of={FileText} />
        {lineCountLabel(item.preview.lineCount ?? lines.length)}
      </header>
      <div className={styles.lines} dir="auto">
        {lines.map((line, at) => (
          <span key={at}>{line.trimEnd()}</span>
        ))}
      </div>
    </div>
  )
}

function PagePreview({ item: { title, preview } }: { item: InboxCapture }) {
  const { subtitle, description, faviconUrl } = preview
  const link = <Icon of={Link} />
  return (
    <div className={styles.sheet}>
      <header>
        <i />
        <span className="cut">{subtitle}</span>
      </header>
      <div className={styles.site}>
        {faviconUrl ? <Picture url={faviconUrl}>{link}</Picture> : link}
        <b>{title}</b>
        <span className="cut">{subtitle}</span>
      </div>
      {description ? (
        <p>{description}</p>
      ) : (
        <div className={styles.blank}>
          <Skeleton />
          <Skeleton width="86%" />
          <Skeleton width="58%" />
        </div>
      )}
    </div>
  )
}

/** What was captured, drawn as what it is. */
export function CapturePreview({ item }: { item: InboxCapture }) {
  const { mediaType, mediaProvider, mediaId, thumbnailUrl } = item.preview
  if (mediaProvider === 'youtube' && mediaId) return <VideoPreview item={item} id={mediaId} />
  if (mediaType === 'audio') return <SoundPreview />
  if (item.kind === 'code') return <CodePreview item={item} />
  if (item.kind === 'text') return <TextPreview item={item} />
  const page = <PagePreview item={item} />
  if (!thumbnailUrl) return page
  return (
    <Picture url={thumbnailUrl} className={styles.picture}>
      {page}
    </Picture>
  )
}
