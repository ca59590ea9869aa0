export { markdownToHtml } from './markdown-to-html.ts'
export { sanitizeHtml, sanitizeMath } from './sanitize-html.ts'
