import { isUtf8 } from 'node:buffer'

/** UTF-16 without its mark: of English text every other byte is zero. */
function encodingOf([first, second]: Uint8Array): string {
  if ((first === 0xff && second === 0xfe) || (first && second === 0)) return 'utf-16le'
  if ((first === 0xfe && second === 0xff) || (first === 0 && second)) return 'utf-16be'
  return 'windows-1252'
}

/** There no letter stands in the bytes as it does in all other encodings. */
export const isUtf16 = (bytes: Uint8Array): boolean => encodingOf(bytes).startsWith('utf-16')

const count = (text: string, sign: RegExp) => text.match(sign)?.length ?? 0

/** Whatever is not UTF-8 is decoded for showing: written back as UTF-8, other programs could not read it any more. */
export function decodeNote(bytes: Uint8Array): { text: string; isUtf8: boolean } {
  const encoding = encodingOf(bytes)
  if (encoding === 'windows-1252') {
    const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('utf8')
    if (isUtf8(bytes)) return { text, isUtf8: true }
    // A few signs may be damaged, such as one that was cut in two; in another encoding nearly all would be.
    if (count(text, /[^\0-\x7F\uFFFD]/g) > count(text, /\uFFFD/g)) return { text, isUtf8: false }
  }
  return { text: new TextDecoder(encoding).decode(bytes), isUtf8: false }
}

/** For readers only: without the mark that files of some programs begin with. */
export function readableText(bytes: Uint8Array): string {
  const { text } = decodeNote(bytes)
  return text.startsWith('\uFEFF') ? text.slice(1) : text
}
