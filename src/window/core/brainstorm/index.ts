export {
  anchorTowards,
  EDGE_DRAG_THRESHOLD,
  findConnectTarget,
  getAnchorPoint,
  type AnchorPoint,
  type ConnectTarget,
} from './anchors.ts'
export {
  ANCHOR_SIDES,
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
export { edgePath, pointOnEdgeCurve, routeBrainstormEdge } from './edge-curve.ts'
export { assignParentFrame, collectDragGroup, type DragMember } from './frames.ts'
export { isSame, mergeBoards } from './merge-boards.ts'
export { boundsOf, rectCenter, rectFromPoints, rectsIntersect } from './rectangles.ts'
export { snapNodePosition, type SnapGuide } from './snapping.ts'
export {
  BUTTON_ZOOM_FACTORS,
  fitBoard,
  screenToBoard,
  viewportCenterInBoard,
  WHEEL_ZOOM_FACTORS,
  wheelDelta,
  zoomAt,
} from './viewport.ts'
