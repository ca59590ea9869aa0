import { frontMatterOf } from '#shared/markdown/index.ts'
import { parseScene, type ExcalidrawScene } from './scene.ts'
import { textSection, updateTextSection } from './text-section.ts'

/** LZ-String, in this thread or in another. */
export interface Compressor {
  compressToBase64(text: string): string | Promise<string>
  decompressFromBase64(payload: string): string | null | Promise<string | null>
}

const FENCE = '```compressed-json\n'
const defaultFrontMatter = '---\n\nexcalidraw-plugin: parsed\ntags: [excalidraw]\n\n---'
const warning = '==⚠  Switch to EXCALIDRAW VIEW in the MORE OPTIONS menu of this document. ⚠=='
const textHeading = /^##? Text Elements\n/gm

/** The place of the compressed scene. */
function findPayload(text: string): { from: number; to: number } | null {
  const fence = text.indexOf(FENCE)
  const from = fence + FENCE.length
  const to = fence < 0 ? -1 : text.indexOf('\n```', from)
  return to < 0 ? null : { from, to }
}

/** Null for text without a drawing; throws if there is one that can't be read. */
export async function parseExcalidrawMarkdown(text: string, compressor: Compressor): Promise<ExcalidrawScene | null> {
  const payload = findPayload(text)
  if (!payload) {
    console.warn('[Excalidraw] No compressed-json block found in Obsidian file')
    return null
  }
  let json: string | null = null
  try {
    json = await compressor.decompressFromBase64(text.slice(payload.from, payload.to).replace(/\s+/g, ''))
  } catch {
    // Reported below, like an empty answer.
  }
  if (json) return parseScene(json)
  console.warn('[Excalidraw] Failed to decompress Obsidian Excalidraw data')
  return null
}

/** In our own files the section is exactly what `textSection` writes; other programs have their own ways. */
function withTexts(head: string, before: ExcalidrawScene, after: ExcalidrawScene): string {
  const start = Math.max(0, head.indexOf('# Excalidraw Data\n'))
  const heading = [...head.matchAll(textHeading)].find(({ index }) => index >= start)
  if (!heading) return head
  const from = heading.index + heading[0].length
  const section = head.slice(from)
  const ending = `\n%%\n## Drawing\n${FENCE}`
  if (section === textSection(before.elements) + ending)
    return head.slice(0, from) + textSection(after.elements) + ending
  return head.slice(0, from) + updateTextSection(section, before.elements, after.elements)
}

/**
 * The text of a drawing file. Given the file's previous text, it replaces only the scene and its texts: front matter,
 * notes of the user and the sections of other programs stay as they are. `known` is the scene in that text, if the
 * caller has it.
 */
export async function buildExcalidrawMarkdown(
  scene: ExcalidrawScene,
  compressor: Compressor,
  previous = '',
  known: ExcalidrawScene | null = null,
): Promise<string> {
  const payload = await compressor.compressToBase64(JSON.stringify(scene))
  const ownFrontMatter = frontMatterOf(previous).trimEnd()
  const place = findPayload(previous)
  const before = place && (known ?? (await parseExcalidrawMarkdown(previous, compressor)))
  if (before) {
    const text = withTexts(previous.slice(0, place.from), before, scene) + payload + previous.slice(place.to)
    return ownFrontMatter ? text : `${defaultFrontMatter}\n${text}`
  }
  const rest = previous.slice(ownFrontMatter.length).trim()
  return [
    ownFrontMatter || defaultFrontMatter,
    ...(rest ? [rest] : []),
    `${warning}\n\n\n# Excalidraw Data\n\n## Text Elements`,
    textSection(scene.elements),
    `%%\n## Drawing\n${FENCE}${payload}\n\`\`\`\n%%\n`,
  ].join('\n')
}
