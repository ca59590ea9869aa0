export type BoardTool = 'select' | 'text' | 'connect' | 'group'

/** In the order of the toolbar. */
export const BRAINSTORM_TOOL_LABELS: Record<BoardTool, string> = {
  select: 'Select',
  text: 'Text',
  connect: 'Connect',
  group: 'Frame',
}

export const BRAINSTORM_TOOL_HINTS: Record<BoardTool, string> = {
  select: 'Drag cards or empty space. Shift-click cards or Shift-drag the canvas to select a cluster.',
  text: 'Click the canvas to place a text card.',
  connect: 'Drag a card handle to another card. Double-click an edge label to rename it.',
  group: 'Click the canvas to place a frame, then drag cards into it.',
}
