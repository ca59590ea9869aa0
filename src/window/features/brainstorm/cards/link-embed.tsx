import { Link } from 'lucide-react'
import { useEffect, useState } from 'react'
import { findAppBridge } from '#core/runtime/index.ts'
import { Button, Icon } from '#core/ui/index.ts'
import type { UrlMetadata } from '#shared/channels/assistant.ts'
import { linkCardTitle, youtubeEmbedUrl } from '../links/link-cards.ts'
import { framedAddress } from './framed-address.ts'
import styles from './cards.module.css'

interface BrainstormLinkEmbedProps {
  url: string
  title: string
  onOpen(): void
}

/** What is known of a page, null for nothing; undefined while it is asked. */
function usePageMetadata(address: string | null): UrlMetadata | null | undefined {
  const [known, setKnown] = useState<{ address: string; page: UrlMetadata | null }>()
  useEffect(() => {
    if (!address) return
    let isWanted = true
    const tell = (page: UrlMetadata | null) => isWanted && setKnown({ address, page })
    // Links that may work only once are not looked up.
    Promise.resolve(findAppBridge()?.lookupUrlMetadata?.(address)).then(
      (page) => tell(page ?? null),
      () => tell(null),
    )
    return () => {
      isWanted = false
    }
  }, [address])
  return known?.address === address ? known?.page : undefined
}

/** Stands for a page that can't be shown in a frame. */
const PageSummary = ({ page, url, onOpen }: { page: UrlMetadata; url: string; onOpen(): void }) => (
  <div className={styles.summary}>
    {page.imageUrl && (
      <img
        src={page.imageUrl}
        alt=""
        draggable={false}
        referrerPolicy="no-referrer"
        onError={(event) => event.currentTarget.remove()}
      />
    )}
    <b dir="auto">{page.title || linkCardTitle(url)}</b>
    {page.description && <p dir="auto">{page.description}</p>}
    <footer>
      <span className="cut hint">{linkCardTitle(url)}</span>
      <Button
        onClick={(event) => {
          event.stopPropagation()
          onOpen()
        }}
      >
        Open
      </Button>
    </footer>
  </div>
)

/** A page of the web. It can't reach ours, and its new windows open in the user's browser. */
export function BrainstormLinkEmbed({ url, title, onOpen }: BrainstormLinkEmbedProps) {
  const video = youtubeEmbedUrl(url)
  const address = framedAddress(video ?? url)
  const page = usePageMetadata(video ? null : address)
  if (!address) return <p className={styles.preview}>{url}</p>
  if (page?.forbidsFrames) return <PageSummary page={page} url={url} onOpen={onOpen} />
  return (
    <>
      {(video || page !== undefined) && (
        <iframe
          className={styles.frame}
          src={address}
          title={title}
          sandbox="allow-scripts allow-same-origin allow-forms allow-popups"
          referrerPolicy="strict-origin-when-cross-origin"
        />
      )}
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
