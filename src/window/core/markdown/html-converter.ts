export { markdownToHtml } from './markdown-to-html.ts'
export { sanitizeCopiedHtml, sanitizeHtml, sanitizeMath } from './sanitize-html.ts'
