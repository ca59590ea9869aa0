import { Link } from 'lucide-react'
import { Icon } from '#core/ui/index.ts'
import { linkCardTitle, youtubeEmbedUrl } from '../links/link-cards.ts'
import { framedAddress } from './framed-address.ts'
import styles from './cards.module.css'

interface BrainstormLinkEmbedProps {
  url: string
  title: string
  onOpen(): void
}

/** A page of the web. It can't reach ours, and its new windows open in the user's browser. */
export function BrainstormLinkEmbed({ url, title, onOpen }: BrainstormLinkEmbedProps) {
  const video = youtubeEmbedUrl(url)
  const address = framedAddress(video ?? url)
  if (!address) return <p className={styles.preview}>{url}</p>
  return (
    <>
      <iframe
        className={styles.frame}
        src={address}
        title={title}
        sandbox="allow-scripts allow-same-origin allow-forms allow-popups"
        referrerPolicy="strict-origin-when-cross-origin"
      />
      {!video && (
        <button
          type="button"
          className={`chip ${styles.host}`}
          data-tip="Open in browser"
          onClick={(event) => {
            event.stopPropagation()
            onOpen()
          }}
        >
          <Icon of={Link} />
          {linkCardTitle(url)}
        </button>
      )}
    </>
  )
}
