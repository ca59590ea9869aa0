export { buildFindPattern, createFindRoom, findInText, hasRoom, takeRoom } from './find-in-text.ts'
export { matchExpression } from './match-expression.ts'
export { unspacedSearch, unspacedWords } from './unspaced-search.ts'
