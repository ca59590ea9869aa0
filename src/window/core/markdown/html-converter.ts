export { markdownToHtml } from './markdown-to-html.ts'
export { sanitizeCopiedHtml, sanitizeHtml, sanitizeMath, sanitizeSlides } from './sanitize-html.ts'
