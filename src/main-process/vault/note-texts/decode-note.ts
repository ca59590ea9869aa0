import { isUtf8 } from 'node:buffer'

/** Finds UTF-16 also without a byte order mark, since every other byte of English text is zero. */
function encodingOf([first, second]: Uint8Array): string {
  if ((first === 0xff && second === 0xfe) || (first && second === 0)) return 'utf-16le'
  if ((first === 0xfe && second === 0xff) || (first === 0 && second)) return 'utf-16be'
  return 'windows-1252'
}

const count = (text: string, sign: RegExp) => text.match(sign)?.length ?? 0

/** Text in other encodings is decoded only for display: written back as UTF-8, it might be unreadable elsewhere. */
export function decodeNote(bytes: Uint8Array): { text: string; isUtf8: boolean } {
  const encoding = encodingOf(bytes)
  if (encoding === 'windows-1252') {
    const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('utf8')
    if (isUtf8(bytes)) return { text, isUtf8: true }
    // In damaged UTF-8 only a few characters are invalid. In another encoding nearly all of them would be.
    if (count(text, /[^\0-\x7F\uFFFD]/g) > count(text, /\uFFFD/g)) return { text, isUtf8: false }
  }
  return { text: new TextDecoder(encoding).decode(bytes), isUtf8: false }
}

/** Leaves out the byte order mark, so the text must not be written back. */
export function readableText(bytes: Uint8Array): string {
  const { text } = decodeNote(bytes)
  return text.startsWith('\uFEFF') ? text.slice(1) : text
}
