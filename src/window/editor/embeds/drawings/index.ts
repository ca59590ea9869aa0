import { isDrawingPath } from '#shared/paths/index.ts'
import { embedLayer } from '../embed-layer.ts'
import { embedTexts } from '../embed-texts.ts'
import { DrawingWidget } from './drawing-widget.ts'

/** Shows embedded drawings, wherever their text stands. */
export const drawingEmbeds = (getNotePath = (): string | null => null) =>
  embedLayer({
    find: ({ doc }) => embedTexts(doc).filter(({ target }) => isDrawingPath(target)),
    draw: ({ target, alias }) => new DrawingWidget(target, alias, getNotePath),
    isEdited: ({ from, to }, { head }) => head >= from && head <= to,
  })
