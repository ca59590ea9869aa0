import { ResizeGrip } from '#core/ui/parts/resize-grip.tsx'
import { uiController, uiStore } from '#core/workspace/index.ts'

/** The stored height of a tree that was never resized, and fills its column. */
export const UNTOUCHED_HEIGHT = 300
const DEFAULT_WIDTH = 300

const setWidth = (width: number) => uiStore.getState().setSidebarWidth(width)

/** Adds a pixel to that one height, or the tree would fill its column in the middle of a drag. */
const setHeight = (height: number) => uiController.setFileTreeHeight(height === UNTOUCHED_HEIGHT ? height + 1 : height)

/** The grip between the sidebar and the page. */
export const WidthGrip = () => (
  <ResizeGrip
    className="bar-grip"
    label="Width of the sidebar"
    area="before"
    size={uiStore((state) => state.sidebarWidth)}
    min={220}
    max={480}
    onResize={setWidth}
    onReset={() => setWidth(DEFAULT_WIDTH)}
  />
)

/** The grip below the tree. */
export const HeightGrip = () => (
  <ResizeGrip
    className="height-grip"
    label="Height of the file tree"
    area="above"
    size={uiStore((state) => state.fileTreeHeight)}
    min={100}
    max={800}
    measure={(grip) => grip.previousElementSibling?.getBoundingClientRect().height ?? UNTOUCHED_HEIGHT}
    onResize={setHeight}
    onReset={() => uiController.setFileTreeHeight(UNTOUCHED_HEIGHT)}
  />
)
