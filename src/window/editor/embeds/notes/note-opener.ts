import { Facet } from '@codemirror/state'
import type { LinkPlace } from '../../extensions/links-and-menus/link-resolver.ts'

type OpenNote = (place: LinkPlace, newTab: boolean) => void

/** What a click on the name of an embedded note does. */
export const noteOpener = Facet.define<OpenNote, OpenNote>({ combine: ([open = () => {}]) => open })
