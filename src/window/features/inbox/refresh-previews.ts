import type { InboxCapture } from './capture-types.ts'
import { notifyInboxCapturesChanged } from '#core/runtime/index.ts'
import { replaceCapturePreview } from './inbox-capture-store.ts'
import { captureUrl, hostLabelOf } from './url-capture.ts'

const plain = (title: string) => title.trim().toLowerCase()

/** A video whose title could not be looked up when it was captured. */
const hasPlaceholderTitle = ({ object, preview, title }: InboxCapture): boolean =>
  object.kind === 'url' && preview.mediaProvider === 'youtube' && plain(title) === plain(hostLabelOf(object.sourceUrl))

const isBetterTitle = (title: string, { title: shown, object }: InboxCapture): boolean =>
  title.trim() !== '' && title.trim() !== shown.trim() && plain(title) !== plain(hostLabelOf(object.rawInput))

/** Asks again for the titles of videos that were captured without one. */
export async function refreshUrlCapturePreviews(
  items: readonly InboxCapture[],
  capture: (url: string) => Promise<Pick<Awaited<ReturnType<typeof captureUrl>>, 'preview'>> = captureUrl,
): Promise<void> {
  let isChanged = false
  for (const item of items.filter(hasPlaceholderTitle)) {
    const { preview } = await capture(item.sourceUrl)
    if (!isBetterTitle(preview.title, item)) continue
    await replaceCapturePreview(item.id, preview)
    isChanged = true
  }
  if (isChanged) notifyInboxCapturesChanged()
}
