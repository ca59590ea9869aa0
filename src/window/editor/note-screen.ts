import { noteParts } from './screen/note-parts.ts'
import './panels/register-panels.ts'

noteParts.footers.add({ id: 'tags', load: () => import('./tag-footer/tag-footer.tsx') })
noteParts.footers.add({ id: 'attachments', load: () => import('./embeds/resources/resources-panel.tsx') })

/** The screen of a note, with what the editor itself places around the text. */
export { default } from './screen/editor.tsx'
