export { normalizeUrl, parseVideoLink, VIDEO_SITE, videoPlayerUrl, withoutTracking } from './normalize-url.ts'
export { hasRandomWord } from './random-word.ts'
