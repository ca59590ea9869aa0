import { dailyNoteDateOf } from '#core/daily-notes/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { noteParts } from '#editor/screen/note-parts.ts'
import { DailyNoteCalendar } from './daily-note-calendar.tsx'
import { AfterTitle, BeforeTitle, SCROLL_VIEW } from './daily-note-nav.tsx'

const suits = (path: string) => dailyNoteDateOf(path) !== null

noteParts.title.add({ id: 'daily-note-previous', place: 'before', suits, View: BeforeTitle })
noteParts.title.add({ id: 'daily-note-calendar', place: 'instead', suits, View: DailyNoteCalendar })
noteParts.title.add({ id: 'daily-note-next', place: 'after', suits, View: AfterTitle })

if (!isNativeMobile())
  noteParts.views.add({
    id: SCROLL_VIEW,
    label: 'Daily notes',
    standsAlone: true,
    suits: ({ path }) => suits(path),
    load: () => import('./scroll/daily-note-scroll.tsx'),
  })
