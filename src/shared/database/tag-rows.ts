/** A row of `auto_tags`: a suggestion, until the user decides. */
export interface AutoTagRow {
  id: number
  note_path: string
  tag: string
  source: string
  confidence: number
  created: number
  /** 1 confirmed, 0 rejected, null not yet reviewed. */
  confirmed: number | null
}

export type TagSuggestion = Pick<AutoTagRow, 'tag' | 'source' | 'confidence'>

export interface ResurfacingTag {
  tag: string
  pastCount: number
  recentCount: number
}

export interface ManualTagCount {
  name: string
  color: string
  count: number
}

export interface AutoTagCount {
  tag: string
  count: number
}
