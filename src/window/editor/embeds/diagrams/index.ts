import { parsedDocument } from '#editor/dialect/index.ts'
import { isDiagram } from '../../extensions/code-blocks/code-lines.ts'
import { analyzeBlocks } from '../../extensions/live-preview/index.ts'
import { embedLayer } from '../embed-layer.ts'
import { diagramThemeKey } from './diagram-theme.ts'
import { DiagramWidget } from './diagram-widget.ts'
import '../embeds.css'

/** Draws closed "mermaid" blocks as diagrams. */
export const diagrams = embedLayer({
  find: ({ doc }) =>
    analyzeBlocks(doc, parsedDocument(doc))
      .codeBlocks.filter((block) => isDiagram(block) && block.code.trim())
      .map(({ from, closeTo, code }) => ({ from, to: closeTo, code })),
  draw: ({ code }) => new DiagramWidget(code, diagramThemeKey()),
  isEdited: ({ from, to }, { head }) => head >= from && head <= to,
})
