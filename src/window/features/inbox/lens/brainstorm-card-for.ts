import { vaultPathRef, type BrainstormCardInput } from '#shared/brainstorm/index.ts'
import type { InboxCapture } from '../capture-types.ts'
import { isAddress } from '../references.ts'

const isWebAddress = (reference: string) => /^https?:\/\//i.test(reference)

/** The card of a board for a capture; `file` is the file of the vault that was captured. */
export function brainstormCardFor(
  { object, preview, title, promotedNotePath, sourceUrl }: InboxCapture,
  vault: string | null,
  file: string | null,
): BrainstormCardInput {
  const text = preview.detail
  // An image is worth more on a board than the note that was made of it.
  if (promotedNotePath && object.kind !== 'image')
    return { type: 'note', title, text, ref: vaultPathRef(promotedNotePath, vault) }
  switch (object.kind) {
    case 'url': {
      const size = preview.mediaProvider === 'youtube' ? { width: 520, height: 340 } : {}
      return { type: 'link', title, text, ref: { url: sourceUrl }, ...size }
    }
    case 'image': {
      const { imageRef } = object
      if (isWebAddress(imageRef)) return { type: 'link', title, text, ref: { url: imageRef } }
      const ref = !file && isAddress(imageRef) ? { url: imageRef } : vaultPathRef(file ?? imageRef, vault)
      return { type: 'image', title, ref, width: 300, height: 220 }
    }
    case 'pdf':
      return isWebAddress(sourceUrl)
        ? { type: 'link', title, text, ref: { url: sourceUrl } }
        : { type: 'note', title, text, ref: vaultPathRef(file ?? object.filePath ?? sourceUrl, vault) }
    case 'text':
      return { type: 'text', title, text: object.text }
    case 'code':
      return { type: 'text', title, text: object.text, width: 360, height: 240 }
  }
}
