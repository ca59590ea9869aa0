export { buildFindPattern, createFindRoom, findInText, hasRoom, takeRoom } from './find-in-text.ts'
export { matchExpression, matchInFolder, PATH_IN_FOLDER } from './match-expression.ts'
export { foldSearchText } from './sharp-s.ts'
export { unspacedSearch, unspacedWords } from './unspaced-search.ts'
