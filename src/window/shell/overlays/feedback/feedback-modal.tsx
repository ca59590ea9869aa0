import { CircleCheck, Star, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button, Icon, IconButton, Modal, Spinner, TextArea } from '#core/ui/index.ts'
import { PRODUCT_LINKS } from '#shared/product-links.ts'
import { feedbackService } from './submit-feedback.ts'
import '../message-card.css'

const STARS = [1, 2, 3, 4, 5]

type Status = { name: 'idle' | 'sending' | 'success' } | { name: 'error'; text: string }

export default function FeedbackModal({ onClose }: { onClose(): void }) {
  const [rating, setRating] = useState(0)
  const [hovered, setHovered] = useState(0)
  const [message, setMessage] = useState('')
  const [status, setStatus] = useState<Status>({ name: 'idle' })
  const isSending = status.name === 'sending'

  useEffect(() => {
    if (status.name !== 'success') return
    const timer = setTimeout(onClose, 1500)
    return () => clearTimeout(timer)
  }, [status.name, onClose])

  async function send() {
    if (!rating || isSending) return
    setStatus({ name: 'sending' })
    const result = await feedbackService.submit(rating, message)
    setStatus(result.success ? { name: 'success' } : { name: 'error', text: result.error || 'Something went wrong.' })
  }

  return (
    <Modal
      priority="priority"
      label="Send Feedback"
      className="message-card feedback-card"
      backdropClassName="plain"
      onClose={onClose}
    >
      <header>
        <div>{status.name !== 'success' && <h2>Send Feedback</h2>}</div>
        <IconButton icon={X} label="Close" onClick={onClose} />
      </header>
      {status.name === 'success' ? (
        <p className="thanks" role="status">
          <Icon of={CircleCheck} />
          Thanks for your feedback!
        </p>
      ) : (
        <>
          <p>Bug report, suggestion, or anything else.</p>
          <div className="stars" role="radiogroup" aria-label="Rating" onPointerLeave={() => setHovered(0)}>
            {STARS.map((star) => (
              <button
                key={star}
                type="button"
                role="radio"
                aria-checked={rating === star}
                aria-label={star === 1 ? '1 star' : `${star} stars`}
                className={star <= (hovered || rating) ? 'lit' : ''}
                onPointerEnter={() => setHovered(star)}
                onClick={() => setRating(star)}
              >
                <Icon of={Star} />
              </button>
            ))}
          </div>
          <TextArea
            label="Message"
            rows={4}
            dir="auto"
            placeholder="What's on your mind? Drop your email if you'd like a reply."
            value={message}
            onChange={setMessage}
          />
          <small>Your note content is never sent.</small>
          <small>
            Thank you so much for taking the time to share your feedback. Feedbacks are anonymous.{' '}
            <b>I have no way of knowing who you are</b> — if you would like a reply from me, kindly include your email
            in the message so I can reach out to you.
            {(PRODUCT_LINKS.reddit || PRODUCT_LINKS.discord) &&
              ' You can also join reddit/discord community to reach out to me as well (Settings → Join the Community).'}
          </small>
          {status.name === 'error' && (
            <p className="wrong" role="alert">
              {status.text}
            </p>
          )}
          <Button kind="main" className="wide" disabled={!rating || isSending} onClick={() => void send()}>
            {isSending && <Spinner />}
            Send Feedback
          </Button>
        </>
      )}
    </Modal>
  )
}
