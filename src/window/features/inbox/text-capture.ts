import { textCaptureActions } from './capture-actions.ts'
import type { AmbientCaptureSettings } from './capture-settings.ts'
import {
  type CaptureKind,
  classified,
  type CapturePreview,
  type CaptureSource,
  type ClassifiedCapture,
  type CodeCapture,
  type TextCapture,
} from './capture-types.ts'
import { codeStructureScore, detectCodeLanguage, languageDisplayName, languageOfFence } from './code-language.ts'
import { isBareKey } from './secrets.ts'

/** What is too short, too long, or a code that is good for a minute. */
function isRejectedText(text: string, { minTextChars, maxTextChars }: AmbientCaptureSettings): boolean {
  const trimmed = text.trim()
  if (!trimmed || trimmed.length < minTextChars || text.length > maxTextChars) return true
  if (/^[0-9]{4,8}$/.test(trimmed)) return true
  return !/\s/.test(trimmed) && !/^[[{]/.test(trimmed) && (trimmed.length < 80 || isBareKey(trimmed))
}

function trimBlankLines(text: string): string {
  const lines = text.replaceAll('\r\n', '\n').split('\n')
  const first = lines.findIndex((line) => line.trim())
  return first < 0 ? '' : lines.slice(first, lines.findLastIndex((line) => line.trim()) + 1).join('\n')
}

/** Devices name a text by it, so it must stay as it is. */
function hashCaptureText(text: string): string {
  let hash = 2166136261
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619)
  return (hash >>> 0).toString(16).padStart(8, '0')
}

/** The code between the first fence and the next one like it. */
function fencedCode(text: string): { language: string; code: string } | null {
  // Without the last line, where a fence opens nothing.
  const opening = /(`{3,})([\w+#.-]*)/.exec(text.slice(0, Math.max(text.lastIndexOf('\n'), 0)))
  if (!opening) return null
  const [, fence, language] = opening
  const from = text.indexOf('\n', opening.index) + 1
  const to = text.indexOf(`\n${fence}`, from)
  return to < 0 ? null : { language: language!, code: text.slice(from, to) }
}

/** A code that stands between fences is captured without them. */
export const capturedText = (kind: CaptureKind, input: string): string =>
  trimBlankLines((kind === 'code' ? fencedCode(input)?.code : null) ?? input)

function detectCodeSnippet(text: string) {
  const fenced = fencedCode(text)
  const snippet = capturedText('code', text)
  if (!snippet) return null
  const { language, score, reasons } = detectCodeLanguage(snippet)
  if (fenced)
    return { snippet, language: languageOfFence(fenced.language) || language, reasons: ['fenced_code', ...reasons] }
  const structure = codeStructureScore(snippet)
  if (score + structure < 3 && !(language === 'ruby' && score >= 2)) return null
  return { snippet, language, reasons: structure ? [...reasons, 'structure'] : reasons }
}

/** Without the marks of headings, tasks and lists. */
const wordsOf = (line: string): string =>
  line
    .trim()
    .replace(/^#{1,6}\s+/, '')
    .replace(/^- \[[ xX]\]\s+/, '')
    .replace(/^[-*]\s+/, '')

function cutTo(length: number, text: string): string {
  if (text.length <= length) return text
  // Half a character at the cut would be stored as a broken one.
  const start = text.slice(0, length - 3).replace(/[\uD800-\uDBFF]$/, '')
  return `${start.trimEnd()}...`
}

export function textTitle(text: string): string {
  for (const line of text.split('\n')) {
    const title = wordsOf(line)
    if (title) return cutTo(72, title)
  }
  return 'Text capture'
}

/** For a task, which has only one line. */
export const textInLine = (text: string): string => cutTo(280, text.split('\n').map(wordsOf).filter(Boolean).join(' '))

/** "HTML script snippet", "Python code snippet" or just "code snippet". */
export function codeName({ language, text }: Pick<CodeCapture, 'language' | 'text'>): string {
  if (language === 'html' && /<script(?!\w)/i.test(text)) return 'HTML script snippet'
  return language ? `${languageDisplayName(language)} code snippet` : 'code snippet'
}

export const codeTitle = (code: Pick<CodeCapture, 'language' | 'text'>): string => codeName(code).replace(/^c/, 'C')

export const lineCountLabel = (count: number): string => (count === 1 ? '1 line' : `${count} lines`)

function previewOf(capture: TextCapture | CodeCapture): CapturePreview {
  const { kind, text, lineCount } = capture
  const lines = lineCountLabel(lineCount)
  const shown = { type: kind, detail: lines, snippet: text, lineCount }
  if (kind === 'text') return { ...shown, title: textTitle(text), subtitle: 'Text', badges: ['text', lines] }
  const language = capture.language ?? undefined
  const name = language && languageDisplayName(language)
  const badges = name ? ['code', name, lines] : ['code', lines]
  return { ...shown, title: codeTitle(capture), subtitle: name ?? 'Code', language, badges }
}

interface TextOptions {
  code: boolean
  text: boolean
  settings: AmbientCaptureSettings
}

export function captureTextOrCode(
  input: string,
  source: CaptureSource,
  options: TextOptions,
): ClassifiedCapture | null {
  if (isRejectedText(input, options.settings)) return null
  const code = options.code ? detectCodeSnippet(input) : null
  if (!code && !options.text) return null
  const text = code?.snippet ?? trimBlankLines(input)
  const common = {
    source,
    rawInput: input,
    capturedAt: new Date().toISOString(),
    text,
    lineCount: text.split('\n').length,
  }
  const id = hashCaptureText(text)
  const object: TextCapture | CodeCapture = code
    ? { ...common, kind: 'code', canonicalId: `code:${id}`, language: code.language, detectionReasons: code.reasons }
    : { ...common, kind: 'text', canonicalId: `text:${id}` }
  return classified(object, previewOf(object), textCaptureActions(object.kind))
}
