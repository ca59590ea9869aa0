export {
  ANCHOR_SIDES,
  besideOthers,
  CARD_STEP,
  clampZoom,
  newEdgeId,
  newNodeId,
  type AnchorSide,
  type BrainstormBoard,
  type BrainstormCardInput,
  type BrainstormCardType,
  type BrainstormEdge,
  type BrainstormNode,
  type BrainstormViewport,
  type Point,
  type Rectangle,
} from './board.ts'
export { normalizeBoardRef, refPathAfterMove, resolveBoardRef, toVaultRefPath, vaultPathRef } from './board-refs.ts'
export { mergeBoardTexts, parseBoard, serializeBoard } from './board-text.ts'
export { isSame, mergeBoards } from './merge-boards.ts'
export { newCardsIn } from './new-cards.ts'
export { normalizeBoard, withoutAbsent } from './normalize-board.ts'
