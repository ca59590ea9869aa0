import { dailyNoteDateOf } from '#core/daily-notes/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { noteParts } from '#editor/screen/note-parts.ts'

const suits = (path: string) => dailyNoteDateOf(path) !== null
const titleParts = () => import('./title-parts.ts')

noteParts.title.add({
  id: 'daily-note-previous',
  place: 'before',
  suits,
  load: async () => ({ default: (await titleParts()).BeforeTitle }),
})
noteParts.title.add({
  id: 'daily-note-calendar',
  place: 'instead',
  suits,
  load: async () => ({ default: (await titleParts()).DailyNoteCalendar }),
})
noteParts.title.add({
  id: 'daily-note-next',
  place: 'after',
  suits,
  load: async () => ({ default: (await titleParts()).AfterTitle }),
})

if (!isNativeMobile())
  noteParts.views.add({
    id: 'daily-scroll',
    label: 'Daily notes',
    standsAlone: true,
    suits: ({ path }) => suits(path),
    load: () => import('./scroll/daily-note-scroll.tsx'),
  })
