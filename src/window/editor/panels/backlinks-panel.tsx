import { FileText } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { Icon, Spinner, TabList, whenNear } from '#core/ui/index.ts'
import { vaultFileEvents } from '#core/vault/index.ts'
import { usePathOf, type KnownFile } from '#core/note-files/known-files.ts'
import { editorPanelsController, editorPanelsStore, type BacklinksPanelState } from '#core/workspace/index.ts'
import type { Reference } from '#core/workspace/editor-panels-store.ts'
import { matchInSight } from '#core/search/match-in-sight.ts'
import { linkPattern, wordPattern } from '#shared/markdown/index.ts'
import { noteBaseName, pathBaseName, stripLockedSuffix } from '#shared/paths/index.ts'
import type { NotePartProps } from '../screen/note-parts.ts'
import { backlinksService } from './backlinks-service.ts'
import styles from './panels.module.css'
import { NothingFound, SidePanel } from './side-panel.tsx'

type PanelTab = BacklinksPanelState['activeTab']

/** This many entries are rendered at first, and again whenever the user reaches the end. */
const AT_ONCE = 100

const numbers = new Intl.NumberFormat()

const highlightPattern = (tab: PanelTab, name: string) =>
  new RegExp(`(${tab === 'linked' ? linkPattern(name) : wordPattern(name)})`, 'giu')

interface Source {
  file: KnownFile
  total: number
  /** The rendered entries. */
  entries: Reference[]
}

/** In the order of their first entries. */
function sourcesOf(all: readonly Reference[], shown: number): Source[] {
  const sources = new Map<KnownFile, Source>()
  for (const [index, entry] of all.entries()) {
    const { source: file } = entry
    let source = sources.get(file)
    if (!source) sources.set(file, (source = { file, total: 0, entries: [] }))
    source.total++
    if (index < shown) source.entries.push(entry)
  }
  return [...sources.values()].filter(({ entries }) => entries.length > 0)
}

function SourceName({ file, total, onOpen }: Pick<Source, 'file' | 'total'> & { onOpen(): void }) {
  return (
    <button type="button" className={`row ${styles.source}`} onClick={onOpen}>
      <Icon of={FileText} />
      <span className="cut">{noteBaseName(usePathOf(file))}</span>
      <span className="number">{total}</span>
    </button>
  )
}

function References({ entries, tab, name }: { entries: readonly Reference[]; tab: PanelTab; name: string }) {
  const [shown, setShown] = useState(AT_ONCE)
  const sources = useMemo(() => sourcesOf(entries, shown), [entries, shown])
  const pattern = useMemo(() => highlightPattern(tab, name), [tab, name])
  return (
    <>
      {sources.map(({ file, total, entries: drawn }) => {
        const open = (line?: number) => backlinksService.openSource(file.path, tab, line)
        return (
          <section key={file.id}>
            <SourceName file={file} total={total} onOpen={() => open()} />
            {drawn.map(({ context, line_number }, index) => (
              <button
                key={`${line_number} ${index}`}
                type="button"
                className={`row ${styles.mention}`}
                onClick={() => open(line_number)}
              >
                <span dir="auto">
                  {/* Every second part is a match. */}
                  {matchInSight((context ?? '').split(pattern)).map((part, at) =>
                    at % 2 ? <mark key={at}>{part}</mark> : part,
                  )}
                </span>
                <small>Line {line_number}</small>
              </button>
            ))}
          </section>
        )
      })}
      {shown < entries.length && <i ref={whenNear(() => setShown(shown + AT_ONCE))} />}
    </>
  )
}

const emptyTexts = {
  linked: ['No backlinks found', 'Other notes linking to this note will appear here'],
  unlinked: ['No unlinked mentions found', "Text mentions of this note that aren't links will appear here"],
} as const

/** The notes that link to this one, and those that only name it. */
export function BacklinksPanel({ path }: NotePartProps) {
  const panel = editorPanelsStore((state) => state.backlinksPanel)
  const { activeTab, isLoading, backlinks, unlinkedMentions, count, unlinkedCount } = panel
  const fileName = pathBaseName(stripLockedSuffix(path))
  const name = noteBaseName(fileName)
  useEffect(() => void backlinksService.loadForNote(path, fileName), [path, fileName])
  useEffect(() => {
    const refresh = () => void backlinksService.refreshLinks(path, fileName)
    const stops = [vaultFileEvents.onIndexingComplete(refresh), vaultFileEvents.onFileDeleted(refresh)]
    return () => stops.forEach((stop) => stop())
  }, [path, fileName])

  const tab = (id: PanelTab, label: string, total: number) => (
    <button
      type="button"
      role="tab"
      aria-selected={id === activeTab}
      tabIndex={id === activeTab ? 0 : -1}
      onClick={() => editorPanelsController.setBacklinksActiveTab(id)}
    >
      {label}
      {total > 0 && <span className="number">{numbers.format(total)}</span>}
    </button>
  )
  const entries = activeTab === 'linked' ? backlinks : unlinkedMentions
  const [emptyTitle, emptyHint] = emptyTexts[activeTab]
  return (
    <SidePanel title="References" testId="backlinks-panel" onClose={editorPanelsController.toggleBacklinks}>
      <TabList className="segments" label="References">
        {tab('linked', 'Linked', count)}
        {tab('unlinked', 'Unlinked', unlinkedCount)}
      </TabList>
      <div
        className={`${styles.list} ${styles[activeTab]}`}
        role="tabpanel"
        aria-label={activeTab === 'linked' ? 'Linked' : 'Unlinked'}
        aria-busy={isLoading}
      >
        {isLoading ? (
          <div className={styles.loading}>
            <Spinner />
          </div>
        ) : entries.length === 0 ? (
          <NothingFound title={emptyTitle}>{emptyHint}</NothingFound>
        ) : (
          <References key={`${activeTab} ${path}`} entries={entries} tab={activeTab} name={name} />
        )}
      </div>
    </SidePanel>
  )
}
