import { open } from 'node:fs/promises'
import { extname } from 'node:path'
import type { Desktop } from '#desktop'

const zip = /^PK\x03\x04/
const mp4 = /^[^]{4}(?:ftyp|moov|mdat|wide|free|skip)/

/** How the files that documents, pictures, sound, film and archives consist of begin, by the endings of their names. */
const beginnings: [endings: string, beginning: RegExp][] = [
  ['pdf', /^%PDF-/],
  ['rtf', /^\{\\rtf/],
  ['doc xls ppt', /^\xd0\xcf\x11\xe0/],
  ['docx xlsx pptx odt ods odp epub zip', zip],
  ['png', /^\x89PNG/],
  ['jpg jpeg', /^\xff\xd8\xff/],
  ['gif', /^GIF8/],
  ['bmp', /^BM/],
  ['ico', /^\0\0\x01\0/],
  ['tif tiff', /^(?:II\*\0|MM\0\*)/],
  ['webp wav avi', /^RIFF/],
  ['heic heif avif mp4 m4a m4v mov', mp4],
  ['webm mkv', /^\x1aE\xdf\xa3/],
  ['mp3 aac', /^(?:ID3|ADIF|\xff[\xe0-\xff])/],
  ['ogg oga ogv opus', /^OggS/],
  ['flac', /^(?:fLaC|ID3)/],
  ['gz tgz', /^\x1f\x8b/],
  ['bz2', /^BZh/],
  ['xz', /^\xfd7zXZ/],
  ['zst', /^\x28\xb5\x2f\xfd/],
  ['7z', /^7z\xbc\xaf/],
  ['rar', /^Rar!/],
  ['tar', /^[^]{257}ustar/],
]
const byEnding = new Map(beginnings.flatMap(([endings, start]) => endings.split(' ').map((name) => [name, start])))

const textEndings = new Set('txt text md markdown csv tsv log json yaml yml tex ics vcf'.split(' '))
/** What no plain text has, or what makes a desktop take it for a program or a web page, whatever its name is. */
const notPlainText = new RegExp(
  [
    '[\\x01-\\x08\\x0e-\\x1a\\x1c-\\x1f\\x7f]',
    '^\\s*(?:#!|%!|<)',
    '\\[(?:kde )?desktop |\\[flatpak |^#(?: kde)? config file',
    '<(?:!doctype|html|head|title|body|script|style|table|svg|\\?xml)',
  ].join('|'),
  'i',
)

/** Java starts archives whose first file is marked so, or is the manifest of a program. */
function isJavaProgram(bytes: Buffer): boolean {
  const name = 30
  if (bytes.length < name + 9) return false
  const extra = name + bytes.readUInt16LE(26)
  const isMarked = extra + 2 > bytes.length || bytes.readUInt16LE(extra) === 0xcafe
  return isMarked || bytes.toString('latin1', name, name + 9) === 'META-INF/'
}

/** Whether opening a file of this name, which begins with these bytes, starts no program that somebody put into it. */
function isHarmless(path: string, bytes: Buffer): boolean {
  const ending = extname(path).slice(1).toLowerCase()
  const text = bytes.toString('latin1')
  // UTF-16 has every second byte zero.
  if (textEndings.has(ending)) return !notPlainText.test(text.replaceAll('\0', ''))
  const beginning = byEnding.get(ending)
  return Boolean(beginning?.test(text)) && !(beginning === zip && isJavaProgram(bytes))
}

async function firstBytes(path: string): Promise<Buffer> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4096), 0, 4096, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/**
 * Opens a file of the vault with its program, or shows it in the file manager: notes come from others, too, and one
 * click in them must not start a program. Returns an error text, empty when it went well.
 */
export async function openWithDesktop(
  desktop: Pick<Desktop, 'openPath' | 'showInFolder'>,
  path: string,
): Promise<string> {
  if (isHarmless(path, await firstBytes(path))) return desktop.openPath(path)
  desktop.showInFolder(path)
  return ''
}
