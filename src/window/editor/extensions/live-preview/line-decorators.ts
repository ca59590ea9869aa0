import { decorateCalloutBodyLine, decorateCalloutHeaderLine } from '../callouts/callout-lines.ts'
import { decorateBlockquoteLine } from '../headings/blockquote.ts'
import { decorateAtxHeadingLine } from '../headings/headings.ts'
import { decorateHorizontalRuleLine } from '../headings/horizontal-rule.ts'
import { decorateOwnMarkerLine } from '../inline/own-marker.ts'
import type { LineDecorator } from './index.ts'
import { decorateListLine } from '../lists/list-line.ts'
import { decorateIframeLine } from '../media/iframe.ts'
import { decorateImageLine } from '../media/image-line.ts'
import { decorateYouTubeLine } from '../media/youtube.ts'
import { decorateTaskLine } from '../tasks/task-line.ts'

/** Called in this order for each visible line outside of code, until one of them handles the line. */
export const lineDecorators: readonly LineDecorator[] = [
  decorateCalloutHeaderLine,
  decorateCalloutBodyLine,
  decorateAtxHeadingLine,
  decorateHorizontalRuleLine,
  decorateImageLine,
  decorateYouTubeLine,
  decorateIframeLine,
  decorateTaskLine,
  decorateListLine,
  decorateBlockquoteLine,
  decorateOwnMarkerLine,
]
