/** Current browsers have these two, which are many times as fast. */
interface NativeBase64 {
  toBase64?(): string
}
const { fromBase64: nativeFromBase64 } = Uint8Array as { fromBase64?(text: string): Uint8Array }

/** A multiple of three, so that the texts of all pieces can be joined. */
const PIECE = 24_576

export function toBase64(bytes: Uint8Array): string {
  const native = (bytes as NativeBase64).toBase64
  if (native) return native.call(bytes)
  let text = ''
  for (let start = 0; start < bytes.length; start += PIECE) {
    text += btoa(String.fromCharCode(...bytes.subarray(start, start + PIECE)))
  }
  return text
}

/** Throws for text that is not Base64. */
export function fromBase64(text: string): Uint8Array {
  if (nativeFromBase64) return nativeFromBase64.call(Uint8Array, text)
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
}
