import type { AmbientCaptureSettings } from './capture-settings.ts'
import type { CaptureSource, ClassifiedCapture } from './capture-types.ts'
import { captureImage } from './image-capture.ts'
import { capturePdf } from './pdf-capture.ts'
import { containsSecret } from './secrets.ts'
import { captureTextOrCode } from './text-capture.ts'

interface ClassifyOptions {
  pdf: boolean
  image: boolean
  code: boolean
  text: boolean
  settings: AmbientCaptureSettings
}

/** An embed, an address or a path, which may contain spaces. */
const REFERENCE =
  /^(?:!\[\[[^\]\n]+\]\]|!\[[^\][\n]*\]\([^()\n]+\)|\S+|(?:\.{0,2}|~)[/\\][^\n]+|[a-z]:[/\\][^\n]+|file:[^\n]+)$/i

/** For whatever is no link: `captureUrl` takes those, as it has to ask their page. */
export function classifyCapture(
  input: string,
  source: CaptureSource,
  options: ClassifyOptions,
): ClassifiedCapture | null {
  // A picture given as data would be stored, and synced, several times over.
  if (input.length > options.settings.maxTextChars || containsSecret(input)) return null
  const text = input.trim()
  // Words around a reference would be lost. Those of a shorter text are never kept.
  if (text.length >= options.settings.minTextChars && !REFERENCE.test(text))
    return captureTextOrCode(input, source, options)
  return (
    (options.pdf && capturePdf(input, source)) ||
    (options.image && captureImage(input, source)) ||
    captureTextOrCode(input, source, options)
  )
}
