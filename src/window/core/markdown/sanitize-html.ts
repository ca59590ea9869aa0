import DOMPurify, { type Config } from 'dompurify'

const noteHtml: Config = {
  USE_PROFILES: { html: true },
  FORBID_TAGS: ['style', 'form', 'input', 'button', 'textarea', 'select', 'iframe'],
  FORBID_ATTR: ['contenteditable'],
  // The usual schemes, and the vault's own files
  ALLOWED_URI_REGEXP: /^(?:(?:https?|mailto|tel|yorv-asset):|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i,
}

/** Text with nothing but plain tags has nothing to lose, and notes are full of it. */
const harmless = /^(?:[^<>]|<\/?(?:b|br|code|del|em|hr|i|ins|kbd|mark|p|s|small|span|strong|sub|sup|u)\s*\/?>)*$/

/** HTML from a note without anything that runs, takes input or changes the page around it. */
export const sanitizeHtml = (html: string): string =>
  html.length < 1000 && harmless.test(html) ? html : DOMPurify.sanitize(html, noteHtml)

/**
 * For other programs, which need the checkboxes that a note's own page leaves out. Beside a comment, a line that names a
 * tag would be taken for an attack, and dropped.
 */
export const sanitizeCopiedHtml = (html: string): string => DOMPurify.sanitize(html.replace(/<!--[^]*?(?:-->|$)/g, ''))

/** A slide is an SVG with the note's text inside, which may have checkboxes. */
const slideHtml: Config = {
  ...noteHtml,
  USE_PROFILES: { html: true, svg: true, svgFilters: true },
  ADD_TAGS: ['foreignObject'],
  HTML_INTEGRATION_POINTS: { foreignobject: true },
  FORBID_TAGS: noteHtml.FORBID_TAGS?.filter((tag) => tag !== 'input'),
}

export const sanitizeSlides = (html: string): string => DOMPurify.sanitize(html, slideHtml)

const typesetMath: Config = {
  USE_PROFILES: { html: true, svg: true, svgFilters: true },
  ADD_TAGS: ['mjx-container'],
  ADD_ATTR: ['jax', 'display'],
}

export const sanitizeMath = (markup: string): string => DOMPurify.sanitize(markup, typesetMath)
