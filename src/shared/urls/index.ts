export { normalizeUrl, parseVideoLink, VIDEO_SITE, videoPlayerUrl } from './normalize-url.ts'
export { hasRandomWord } from './random-word.ts'
