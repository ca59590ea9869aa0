import { dateFormat } from '#core/language/index.ts'
import { ExternalLink, Megaphone, TriangleAlert, X } from 'lucide-react'
import { useEffect, useState, type MouseEvent } from 'react'
import { shellController } from '#core/platform/index.ts'
import { loadHtmlConverter } from '#core/markdown/index.ts'
import { Button, Icon, IconButton, Modal } from '#core/ui/index.ts'
import type { Announcement } from './announcements.ts'
import '../message-card.css'

interface AnnouncementModalProps {
  announcement: Announcement
  onDismiss(): void
}

const day = dateFormat({ year: 'numeric', month: 'short', day: 'numeric' })

/** Opens links in the browser, since the window must stay on its page. */
function followLink(event: MouseEvent) {
  const link = (event.target as Element).closest('a')
  if (!link) return
  event.preventDefault()
  if (link.href) shellController.openExternal(link.href)
}

export default function AnnouncementModal({ announcement, onDismiss }: AnnouncementModalProps) {
  const { title, body, cta, image, publishedAt } = announcement
  const urgent = announcement.priority === 'urgent'
  const [html, setHtml] = useState('')
  useEffect(() => {
    void loadHtmlConverter().then(({ markdownToHtml, sanitizeHtml }) =>
      setHtml(sanitizeHtml(markdownToHtml(body ?? ''))),
    )
  }, [body])
  const published = publishedAt && !Number.isNaN(Date.parse(publishedAt)) && day(new Date(publishedAt))
  return (
    <Modal
      priority="priority"
      label={title}
      className={`message-card announcement-card ${urgent ? 'urgent' : ''}`}
      onClose={onDismiss}
    >
      {image && <img src={image} alt="" />}
      <header>
        <Icon of={urgent ? TriangleAlert : Megaphone} className="accented" />
        <div>
          <h2>{title}</h2>
          {published && <p className="number">{published}</p>}
        </div>
        <IconButton icon={X} label="Close" onClick={onDismiss} />
      </header>
      <div className="said" dir="auto" onClick={followLink} dangerouslySetInnerHTML={{ __html: html }} />
      <footer>
        {cta && (
          <Button kind="main" icon={ExternalLink} onClick={() => shellController.openExternal(cta.url)}>
            {cta.label}
          </Button>
        )}
        <Button kind={cta ? 'plain' : 'main'} onClick={onDismiss}>
          {cta ? 'Dismiss' : 'Got it'}
        </Button>
      </footer>
    </Modal>
  )
}
