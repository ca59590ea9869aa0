import { isNativeMobile } from '#core/platform/index.ts'
import { noteParts } from '../screen/note-parts.ts'

if (!isNativeMobile()) noteParts.overText.add({ id: 'selection-ai', load: () => import('./selection-ai-panel.tsx') })
