export { buildFindPattern, createFindRoom, findInText, hasRoom, takeRoom, type FindRoom } from './find-in-text.ts'
export { matchExpression } from './match-expression.ts'
