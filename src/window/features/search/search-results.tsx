import { ChevronRight, FileText, Search, type LucideIcon } from 'lucide-react'
import { memo, type CSSProperties, type ReactNode } from 'react'
import { namesakeFolder } from '#core/notes/index.ts'
import { matchInSight } from '#core/search/index.ts'
import { useKeysOf } from '#core/settings/index.ts'
import { EmptyState, Icon, Keys } from '#core/ui/index.ts'
import type { FileMatches, FindMatch } from '#shared/channels/search.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import styles from './search-panel.module.css'

interface SearchSectionChipProps {
  label: string
  active: boolean
  disabled?: boolean
  onClick(): void
}

export const SearchSectionChip = ({ label, active, disabled, onClick }: SearchSectionChipProps) => (
  <button
    type="button"
    className={`chip ${styles.sectionChip}`}
    aria-pressed={active}
    disabled={disabled}
    onClick={onClick}
  >
    {label}
  </button>
)

interface SearchResultSectionProps {
  title: string
  count: ReactNode
  children: ReactNode
}

export const SearchResultSection = ({ title, count, children }: SearchResultSectionProps) => (
  <section aria-label={`${title} search results`}>
    <h3 className="caption">
      {title}
      <span className="number end">{count}</span>
    </h3>
    {children}
  </section>
)

/** Of several notes with one name, each is told by its folder. */
const NoteName = ({ path, name }: { path: string; name: string }) => {
  const folder = namesakeFolder(path)
  return (
    <>
      <span className="cut">{withoutNoteSuffix(name)}</span>
      {folder && (
        <span className={`cut ${styles.folder}`} title={folder}>
          <bdi>{folder}</bdi>
        </span>
      )}
    </>
  )
}

interface ResultRowProps {
  path: string
  name: string
  icon?: LucideIcon
  onClick(): void
  children?: ReactNode
}

export const ResultRow = ({ path, name, icon = FileText, onClick, children }: ResultRowProps) => (
  <button type="button" className="row" data-result onClick={onClick}>
    <Icon of={icon} />
    <NoteName path={path} name={name} />
    {children}
  </button>
)

/** A note can be one line of many megabytes. */
const MOST_AFTER = 200

/** The line with its match marked; what would push the match out of sight is left out. */
export function MatchLineHighlight({
  line,
  matchStart,
  matchEnd,
}: { line: string } & Pick<FindMatch, 'matchStart' | 'matchEnd'>) {
  const before = line.slice(Math.max(0, matchStart - MOST_AFTER), matchStart).trimStart()
  const after = line.slice(matchEnd, matchEnd + MOST_AFTER)
  const [start, match, end] = matchInSight([
    before,
    line.slice(matchStart, Math.min(matchEnd, matchStart + MOST_AFTER)),
    after,
  ])
  return (
    <span className="cut" dir="auto">
      {start}
      <mark>{match}</mark>
      {end}
    </span>
  )
}

interface ContentMatchGroupProps {
  file: FileMatches
  isFolded: boolean
  onToggle(path: string): void
  onOpen(path: string, match: FindMatch): void
}

export const ContentMatchGroup = memo(function ContentMatchGroup(props: ContentMatchGroupProps) {
  const { file, isFolded, onToggle, onOpen } = props
  return (
    <div className={styles.group} style={{ '--lines': isFolded ? 0 : file.matches.length } as CSSProperties}>
      <button
        type="button"
        className={`row ${styles.file}`}
        data-result
        aria-expanded={!isFolded}
        onClick={() => onToggle(file.filePath)}
      >
        <Icon of={ChevronRight} className={styles.turn} />
        <Icon of={FileText} />
        <NoteName path={file.filePath} name={file.fileName} />
        <span className="number end">{file.matchCount}</span>
      </button>
      {!isFolded &&
        file.matches.map((match) => (
          <button
            key={`${match.lineNumber}:${match.matchStart}`}
            type="button"
            className={`row ${styles.match}`}
            data-result
            onClick={() => onOpen(file.filePath, match)}
          >
            <span className="number">{match.lineNumber}</span>
            <MatchLineHighlight line={match.lineContent} matchStart={match.matchStart} matchEnd={match.matchEnd} />
          </button>
        ))}
    </div>
  )
})

export const UnifiedSearchEmptyState = () => (
  <EmptyState icon={Search} title="Search your vault">
    Files, content, and tags - all at once. Use chips above to narrow.
    <Keys>{useKeysOf('shortcuts.wordSearch')}</Keys>
  </EmptyState>
)
