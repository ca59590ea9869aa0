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
export { brainstormBoardFile } from './board-file.ts'
export { resolveBoardRef, toVaultRefPath, vaultPathRef } from './board-refs.ts'
export { brainstormController } from './brainstorm-controller.ts'
export { isSame, mergeBoards } from './merge-boards.ts'
