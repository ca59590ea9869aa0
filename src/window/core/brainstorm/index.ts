export {
  ANCHOR_SIDES,
  besideOthers,
  CARD_STEP,
  clampZoom,
  isSame,
  mergeBoards,
  newEdgeId,
  newNodeId,
  resolveBoardRef,
  toVaultRefPath,
  vaultPathRef,
  type AnchorSide,
  type BrainstormBoard,
  type BrainstormCardInput,
  type BrainstormCardType,
  type BrainstormEdge,
  type BrainstormNode,
  type BrainstormViewport,
  type Point,
  type Rectangle,
} from '#shared/boards/index.ts'
export { brainstormBoardFile } from './board-file.ts'
export { brainstormController } from './brainstorm-controller.ts'
