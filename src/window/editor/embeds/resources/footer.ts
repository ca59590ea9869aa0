import { noteParts } from '../../screen/note-parts.ts'

noteParts.footers.add({ id: 'attachments', load: () => import('./resources-panel.tsx') })
