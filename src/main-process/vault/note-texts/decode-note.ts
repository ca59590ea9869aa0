import { isUtf8 } from 'node:buffer'

/** UTF-16 without its mark: of English text every other byte is zero. */
function encodingOf([first, second]: Uint8Array): string {
  if ((first === 0xff && second === 0xfe) || (first && second === 0)) return 'utf-16le'
  if ((first === 0xfe && second === 0xff) || (first === 0 && second)) return 'utf-16be'
  return 'windows-1252'
}

/** Whatever is not UTF-8 is decoded for showing: written back as UTF-8, other programs could not read it any more. */
export function decodeNote(bytes: Uint8Array): { text: string; isUtf8: boolean } {
  const encoding = encodingOf(bytes)
  if (encoding === 'windows-1252' && isUtf8(bytes)) {
    return { text: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('utf8'), isUtf8: true }
  }
  return { text: new TextDecoder(encoding).decode(bytes), isUtf8: false }
}

/** For whoever only reads: without the mark that files of some programs begin with. */
export function readableText(bytes: Uint8Array): string {
  const { text } = decodeNote(bytes)
  return text.startsWith('\uFEFF') ? text.slice(1) : text
}
