const [START_OF_SCAN, EXIF, ADOBE] = [0xda, 0xe1, 0xee]

/** The entries for the camera's position, in both orders of bytes, unless the picture stands upright already. */
const TURNED = /1201030001000000(?!01)|0112000300000001(?!0001)/

/**
 * Whether Chromium copies a JPEG picture into a PDF as it is. It stores one that it has to turn, or whose colours it has
 * to convert, pixel by pixel.
 */
export function isCopiedPhoto(file: Uint8Array): boolean {
  const photo = Buffer.from(file.buffer, file.byteOffset, file.byteLength)
  if (photo.toString('hex', 0, 2) !== 'ffd8') return false
  for (let at = 2; at + 4 <= photo.length && photo[at] === 0xff; at += 2 + photo.readUInt16BE(at + 2)) {
    const marker = photo[at + 1]
    if (marker === START_OF_SCAN) return true
    const content = photo.subarray(at + 4, at + 2 + photo.readUInt16BE(at + 2))
    if (marker === EXIF && TURNED.test(content.toString('hex'))) return false
    // The last byte names the colours. 1 are those that all cameras use.
    if (marker === ADOBE && content.at(-1) !== 1) return false
  }
  return false
}
