import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { dailyNotesController, type DailyNoteEntry } from '#core/daily-notes/index.ts'
import { useTextAfter } from '#core/notes/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { Button, Spinner } from '#core/ui/index.ts'
import type { MarkdownEditor } from '#editor/screen/markdown-editor.ts'
import { onNoteChanged } from '#core/open-files/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { scrollViews, type Direction } from '../daily-note-nav.tsx'
import { useDailyNoteEntries } from '../use-daily-note-entries.ts'
import { DailyNoteScrollDay } from './daily-note-scroll-day.tsx'
import {
  buildScrollTimeline,
  SCROLL_GROW_STEP,
  scrollWindowAround,
  sortEntriesByDate,
  type ScrollWindow,
} from './scroll-timeline.ts'
import styles from './scroll.module.css'

const LOAD_OLDER_AT = 260
const LOAD_NEWER_AT = 420
const ABOVE_DAY = 6
/** What counts as seen of today. */
const LEAST_SEEN = 48

interface Shown {
  entries: readonly DailyNoteEntry[]
  window: ScrollWindow
}

const sectionsOf = (box: HTMLElement) => [...box.querySelectorAll<HTMLElement>('[data-daily-note-scroll-path]')]
const pathOf = (section: HTMLElement) => section.dataset.dailyNoteScrollPath!
const topIn = (box: HTMLElement, section: HTMLElement) =>
  section.getBoundingClientRect().top - box.getBoundingClientRect().top + box.scrollTop

/** The day that is being read: the last one that begins above a line near the top. */
function readPath(box: HTMLElement): string | undefined {
  const line = box.scrollTop + Math.min(180, Math.max(48, box.clientHeight * 0.18))
  const sections = sectionsOf(box)
  const section = sections.findLast((one) => topIn(box, one) <= line) ?? sections[0]
  return section && pathOf(section)
}

function isTodaySeen(box: HTMLElement): boolean {
  const today = box.querySelector(`[data-daily-note-scroll-day="${todayDateString()}"]`)?.getBoundingClientRect()
  const view = box.getBoundingClientRect()
  return today !== undefined && today.bottom > view.top + LEAST_SEEN && today.top < view.bottom - LEAST_SEEN
}

/** The texts of the days that were shown so far. */
function useContents(openPath: string) {
  const [contents, setContents] = useState<ReadonlyMap<string, string>>(new Map())
  const known = useRef(contents)
  const add = useCallback((texts: Iterable<[string, string]>) => {
    known.current = new Map([...known.current, ...texts])
    setContents(known.current)
  }, [])
  const read = useCallback(
    async (entries: readonly DailyNoteEntry[]) => {
      const missing = entries.filter(({ path }) => !known.current.has(path))
      const texts = await dailyNotesController.readContentMap(missing.map(({ path }) => path))
      // An empty note has no text to read, and is there all the same.
      add(missing.flatMap(({ path, wordCount }) => (texts[path] || !wordCount ? [[path, texts[path] ?? '']] : [])))
    },
    [add],
  )
  useEffect(
    () =>
      onNoteChanged(({ path }) => {
        if (path === openPath || !known.current.has(path)) return
        void dailyNotesController.readContentMap([path]).then((texts) => add(Object.entries(texts)))
      }),
    [add, openPath],
  )
  return { contents, add, read }
}

interface DailyNoteScrollProps {
  editor: MarkdownEditor
  /** The open day. */
  path: string
  onShowText(): void
}

/** Shows all daily notes on one long page. The open note can be edited there. */
export default function DailyNoteScroll({ editor, path: openPath, onShowText }: DailyNoteScrollProps) {
  const box = useRef<HTMLDivElement>(null)
  const listed = useDailyNoteEntries('DailyNoteScroll')
  const { contents, add, read } = useContents(openPath)
  const [shown, setShown] = useState<Shown | null>(null)
  useTextAfter()
  const [loading, setLoading] = useState({ older: false, newer: false })
  const [isTodayOffered, setTodayOffered] = useState(false)
  const busy = useRef({ older: false, newer: false })
  const current = useRef(openPath)
  /** The day that was opened from here; any other that opens is looked for. */
  const opened = useRef(openPath)
  /** The day to which the page scrolls once the day is rendered. At first, this is the open day. */
  const target = useRef<string | null>(openPath)
  /** The day to which the page is scrolling at the moment. */
  const heading = useRef<string | null>(null)
  /** A day and its place on the screen, which days that are added above it must not change. */
  const held = useRef<{ path: string; top: number } | null>(null)

  const hold = useCallback((wanted?: string) => {
    const path = wanted ?? (box.current && readPath(box.current))
    const section = path && sectionsOf(box.current!).find((one) => pathOf(one) === path)
    held.current = section ? { path, top: section.getBoundingClientRect().top } : null
  }, [])

  // A day has come or gone, or this is the first list.
  useEffect(() => {
    if (!listed) return
    let isWanted = true
    const entries = sortEntriesByDate(listed)
    const around = target.current ?? current.current
    const window = scrollWindowAround(entries, around)
    void read(entries.slice(window.start, window.end)).then(() => {
      if (!isWanted) return
      if (!target.current) hold()
      setShown({ entries, window })
    })
    return () => {
      isWanted = false
    }
  }, [listed, read, hold])

  const scrollToEntry = useCallback((path: string, behavior: ScrollBehavior = 'smooth'): boolean => {
    const section = box.current && sectionsOf(box.current).find((one) => pathOf(one) === path)
    if (!section) return false
    current.current = path
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
    const top = Math.max(0, topIn(box.current!, section) - ABOVE_DAY)
    const isWay = behavior === 'smooth' && !isCalm && Math.abs(top - box.current!.scrollTop) > 1
    heading.current = isWay ? path : null
    box.current!.scrollTo({ top, behavior: isWay ? 'smooth' : 'instant' })
    return true
  }, [])

  useLayoutEffect(() => {
    if (!shown || !box.current) return
    const place = held.current
    held.current = null
    const section = place && sectionsOf(box.current).find((one) => pathOf(one) === place.path)
    if (section) box.current.scrollTop += section.getBoundingClientRect().top - place.top
    if (target.current && scrollToEntry(target.current, 'instant')) target.current = null
    // Days that were added on the way have stopped it.
    else if (heading.current) scrollToEntry(heading.current)
    setTodayOffered(!isTodaySeen(box.current))
  }, [shown, openPath, scrollToEntry])

  async function grow(side: 'older' | 'newer') {
    if (!shown || busy.current[side]) return
    const { entries, window } = shown
    const start = side === 'older' ? Math.max(0, window.start - SCROLL_GROW_STEP) : window.start
    const end = side === 'newer' ? Math.min(entries.length, window.end + SCROLL_GROW_STEP) : window.end
    if (start === window.start && end === window.end) return
    busy.current[side] = true
    setLoading({ ...busy.current })
    await read(side === 'older' ? entries.slice(start, window.start) : entries.slice(window.end, end))
    busy.current[side] = false
    setLoading({ ...busy.current })
    if (side === 'older') hold()
    setShown((last) => {
      // Meanwhile the list may have changed, or another part of it be shown.
      if (last?.entries !== entries) return last
      if (side === 'older')
        return last.window.start === window.start ? { entries, window: { start, end: last.window.end } } : last
      return last.window.end === window.end ? { entries, window: { start: last.window.start, end } } : last
    })
  }

  const jump = useCallback(
    async (path: string, behavior?: ScrollBehavior) => {
      if (!shown) return
      current.current = path
      if (scrollToEntry(path, behavior)) return
      const window = scrollWindowAround(shown.entries, path)
      await read(shown.entries.slice(window.start, window.end))
      target.current = path
      setShown({ entries: shown.entries, window })
    },
    [shown, read, scrollToEntry],
  )

  useEffect(() => {
    scrollViews.set(editor, (direction: Direction) => {
      if (!shown || !box.current) return
      current.current = readPath(box.current) ?? current.current
      const indexOf = (path: string) => shown.entries.findIndex((entry) => entry.path === path)
      const at = indexOf(current.current) < 0 ? indexOf(openPath) : indexOf(current.current)
      const entry = shown.entries[direction === 'previous' ? at - 1 : at + 1]
      if (at >= 0 && entry) void jump(entry.path)
    })
    return () => void scrollViews.delete(editor)
  }, [editor, shown, openPath, jump])

  const follow = useEffectEvent((path: string) => {
    if (opened.current === path) return
    opened.current = path
    void jump(path, 'instant')
  })
  useEffect(() => follow(openPath), [openPath])

  function scrolled() {
    const view = box.current!
    current.current = readPath(view) ?? current.current
    setTodayOffered(!isTodaySeen(view))
    if (view.scrollTop < LOAD_OLDER_AT) void grow('older')
    if (view.scrollHeight - view.scrollTop - view.clientHeight < LOAD_NEWER_AT) void grow('newer')
  }

  /** The day that is left goes on showing its newest text. */
  async function leaveOpenDay() {
    if (editor.path === openPath) add([[openPath, editor.text]])
    await editor.handleSave()
  }

  async function edit(path: string) {
    opened.current = current.current = path
    await leaveOpenDay()
    // The day that is left takes another height.
    hold(path)
    dailyNotesController.openFromScroll(path)
  }

  async function open(path: string) {
    await leaveOpenDay()
    dailyNotesController.openFromScroll(path, 'open')
    onShowText()
    dailyNotesController.scrollViewToggled(false)
  }

  async function showToday() {
    const known = shown?.entries.find(({ date }) => date === todayDateString())
    if (known) return jump(known.path)
    await leaveOpenDay()
    const today = await dailyNotesController.open(0)
    if (!today.success) return uiController.showToast(`Could not open the daily note: ${today.error}`, 'error')
    opened.current = target.current = today.path
    // The button goes, and the new day takes the focus.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    dailyNotesController.openFromScroll(today.path, 'today')
  }

  const timeline = useMemo(
    () => (shown ? buildScrollTimeline(shown.entries.slice(shown.window.start, shown.window.end)) : []),
    [shown],
  )
  if (!shown)
    return (
      <div className={`middle ${styles.loading}`}>
        <Spinner />
        Loading daily notes...
      </div>
    )
  const { entries, window } = shown
  const older = window.start === 0 ? 'Beginning of daily-note history' : 'Scroll up for earlier notes'
  const newer = window.end === entries.length ? 'End of loaded history' : 'Scroll down for newer notes'
  return (
    <div className={styles.page}>
      <div className={styles.scroll} ref={box} onScroll={scrolled} onScrollEnd={() => (heading.current = null)}>
        <p className={styles.end}>{loading.older ? 'Loading earlier notes...' : older}</p>
        {timeline.map((item) =>
          item.type === 'gap' ? (
            <p key={item.startDate} className={styles.gap}>
              {item.label}
            </p>
          ) : (
            <DailyNoteScrollDay
              key={item.entry.path}
              entry={item.entry}
              content={contents.get(item.entry.path)}
              editor={item.entry.path === openPath ? editor : undefined}
              onEdit={(path) => void edit(path)}
              onOpen={(path) => void open(path)}
            />
          ),
        )}
        <p className={styles.end}>{loading.newer ? 'Loading newer notes...' : newer}</p>
      </div>
      <Button
        className={styles.today}
        inert={!isTodayOffered}
        aria-hidden={!isTodayOffered}
        onClick={() => void showToday()}
      >
        Today
      </Button>
    </div>
  )
}
