import { createHash } from 'node:crypto'
import { withoutFrontMatter } from '#shared/markdown/index.ts'

export interface NoteChunk {
  /** From 0, in text order. */
  chunkIndex: number
  chunkText: string
  /** The whole heading line, with its "#". */
  heading: string | null
  /** The position of the chunk's section in the text without front matter. */
  charOffset: number
  embeddingHash: string
}

const LONGEST = 1600
/** Shorter pieces say too little to be found by their meaning. */
const SHORTEST = 100
const OVERLAP = 200

const HEADING = /^#{1,6}[^\S\n]+\S.*$/gm

function chunkHash(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 16)
}

interface Section {
  heading: string | null
  text: string
  offset: number
}

function splitIntoSections(text: string): Section[] {
  const sections: Section[] = []
  let heading: string | null = null
  let offset = 0
  const add = (end: number) => {
    const stretch = text.slice(offset, end).trim()
    if (stretch) sections.push({ heading, text: stretch, offset })
  }
  for (const match of text.matchAll(HEADING)) {
    add(match.index)
    heading = match[0].trimEnd()
    offset = match.index + match[0].length
  }
  add(text.length)
  return sections.length > 0 ? sections : [{ heading: null, text, offset: 0 }]
}

/** Splits a section between paragraphs. Each piece begins with the end of the previous one. */
function splitLongSection({ heading, text }: Section): string[] {
  const pieces: string[] = []
  let buffer = heading ? `${heading}\n\n` : ''
  const emit = () => {
    const piece = buffer.trim()
    if (piece.length >= SHORTEST) pieces.push(piece)
  }
  for (const part of text.split(/\n{2,}/)) {
    const paragraph = part.trim()
    if (!paragraph) continue
    if (buffer.length + paragraph.length + 2 > LONGEST) {
      emit()
      buffer = buffer.slice(-OVERLAP)
    }
    buffer = buffer.trim() ? `${buffer.trim()}\n\n${paragraph}` : paragraph
  }
  emit()
  return pieces
}

/** Cuts a note's text into pieces that each have one meaning to search for. */
export function chunkNote(noteText: string): NoteChunk[] {
  const text = withoutFrontMatter(noteText).trim()
  if (!text) return []
  const chunks: NoteChunk[] = []
  const add = (chunkText: string, { heading, offset }: Omit<Section, 'text'>, hashed = chunkText) =>
    chunks.push({ chunkIndex: chunks.length, chunkText, heading, charOffset: offset, embeddingHash: chunkHash(hashed) })

  if (text.length <= LONGEST) {
    add(text, { heading: null, offset: 0 })
    return chunks
  }
  for (const section of splitIntoSections(text)) {
    if (section.text.length > LONGEST) {
      for (const piece of splitLongSection(section)) add(piece, section)
    } else if (section.text.length >= SHORTEST) {
      add(section.heading ? `${section.heading}\n\n${section.text}` : section.text, section, section.text)
    }
  }
  return chunks
}
