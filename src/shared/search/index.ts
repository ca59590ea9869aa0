export { buildFindPattern, createFindRoom, findInText, hasRoom, type FindRoom } from './find-in-text.ts'
