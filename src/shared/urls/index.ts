export { normalizeUrl, parseVideoLink, VIDEO_SITE } from './normalize-url.ts'
