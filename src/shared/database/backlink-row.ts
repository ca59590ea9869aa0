/** A row of `backlinks`: a link that a note makes to another one. */
export interface BacklinkRow {
  source_path: string
  target_name: string
  /** The line that holds the link. */
  context: string | null
  line_number: number
}
