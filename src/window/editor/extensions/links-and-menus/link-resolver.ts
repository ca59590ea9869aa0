import { Facet } from '@codemirror/state'

/** The note or file to which a link leads. */
export interface LinkPlace {
  path: string
  /** A heading, or "^" and the mark of a block; empty for the whole note. */
  anchor: string
}

/**
 * Null when there is no such note, undefined as long as that is unknown. A text that is shown inside another note names
 * the note that it is from.
 */
export type LinkResolver = (target: string, notePath?: string) => LinkPlace | null | undefined

const cannotTell: LinkResolver = () => undefined

/**
 * Finds the target of a note link. All code that draws or follows such links uses this, so it runs for each drawing.
 */
export const linkResolver = Facet.define<LinkResolver, LinkResolver>({
  combine: ([resolve = cannotTell]) => resolve,
})

/** Whether a link without a note may mean a file of another kind, such as "Letter.docx". */
export const mayNameFile = (target: string): boolean => /\.(?!\d+$)\w+$/.test(target)

export function wikilinkClass(target: string, resolve: LinkResolver): string {
  const place = resolve(target)
  if (place === undefined || (place === null && mayNameFile(target))) return 'cm-wikilink'
  return place ? 'cm-wikilink cm-wikilink-resolved' : 'cm-wikilink cm-wikilink-unresolved'
}

/** Gives the links in drawn HTML the look that those in the text have. */
export function markWikilinks(drawn: Element, resolve: LinkResolver): void {
  for (const link of drawn.querySelectorAll<HTMLElement>('.cm-wikilink')) {
    link.className = wikilinkClass(link.dataset.wikilinkTarget ?? '', resolve)
  }
}
