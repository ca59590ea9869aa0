import { Facet, type Extension, type Text } from '@codemirror/state'
import { keymap, type EditorView } from '@codemirror/view'
import { bareAddressAt, linkAddressAt } from './link-address.ts'
import { followAddress } from './link-clicks.ts'
import { followWikilink, type WikilinkOptions } from './wikilink-clicks.ts'
import { wikilinkAt } from './wikilink-target.ts'

interface LinkKeyOptions {
  links: Pick<WikilinkOptions, 'open' | 'create'>
  scrollToLine(line: number): void
}

const linkKeyOptions = Facet.define<LinkKeyOptions>()

/** Follows the link at a position, and returns false if there is none. `doc` can also be the text of a table's cell. */
export function followLinkAt(view: EditorView, position: number, doc: Text = view.state.doc): boolean {
  const [options] = view.state.facet(linkKeyOptions)
  if (!options) return false
  const target = wikilinkAt(doc, position)?.target
  if (target) {
    followWikilink(view, target, options.links)
    return true
  }
  const address = linkAddressAt(doc, position) ?? bareAddressAt(doc, position)
  return address !== undefined && followAddress(view, address, options.scrollToLine)
}

/** Alt+Enter does at the cursor what a click does under the pointer. */
export const linkKeys = (options: LinkKeyOptions): Extension => [
  linkKeyOptions.of(options),
  keymap.of([{ key: 'Alt-Enter', run: (view) => followLinkAt(view, view.state.selection.main.head) }]),
]
