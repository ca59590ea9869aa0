import { APP_VERSION } from '#core/app-version.ts'
import { trackEvent, type TrackEvent } from '#core/telemetry/index.ts'
import { PRODUCT_LINKS } from '#shared/product-links.ts'
import type { IpcResult } from '#shared/result.ts'

export type FeedbackResult = IpcResult

const refuse = (error: string): FeedbackResult => ({ success: false, error })

export async function submitFeedback(
  rating: number,
  message: string,
  post: typeof fetch = fetch,
  endpoint = PRODUCT_LINKS.feedback,
): Promise<FeedbackResult> {
  if (!endpoint) return refuse('Could not reach feedback server. Check your connection.')
  const platform = (globalThis.navigator as Navigator | undefined)?.platform || 'unknown'
  const body = JSON.stringify({ rating, message, appVersion: APP_VERSION, platform })
  try {
    const { ok, status } = await post(endpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body,
      redirect: 'error',
    })
    if (status === 429) return refuse('Too many submissions. Please try again later.')
    return ok ? { success: true } : refuse(`Server error (${status})`)
  } catch {
    return refuse('Could not reach feedback server. Check your connection.')
  }
}

interface FeedbackServiceOptions {
  submit?(rating: number, message: string): Promise<FeedbackResult>
  track?: TrackEvent
}

export const createFeedbackService = ({
  submit = submitFeedback,
  track = trackEvent,
}: FeedbackServiceOptions = {}) => ({
  async submit(rating: number, message: string): Promise<FeedbackResult> {
    const result = await submit(rating, message)
    if (result.success) track('feedback_submitted', { rating, has_message: message.trim() !== '' })
    return result
  },
})

export const feedbackService = createFeedbackService()
