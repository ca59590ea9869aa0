import '#core/ui/theme/index.css'
import '#editor/entry.ts'
import '#features/ask-brain/entry.ts'
import '#features/automations/entry.ts'
import '#features/brainstorm/entry.ts'
import '#features/capture/entry.ts'
import '#features/collections/entry.ts'
import '#features/daily-notes/entry.ts'
import '#features/dashboard/entry.ts'
import '#features/diary/entry.ts'
import '#features/digest/entry.ts'
import '#features/drawings/entry.ts'
import '#features/inbox/entry.ts'
import '#features/integrations/entry.ts'
import '#features/kanban/entry.ts'
import '#features/lifecycle/entry.ts'
import '#features/moods/entry.ts'
import '#features/onboarding/entry.ts'
import '#features/planner/entry.ts'
import '#features/reflect/entry.ts'
import '#features/scratchpad/entry.ts'
import '#features/search/entry.ts'
import '#features/slides/entry.ts'
import '#features/tasks/entry.ts'
import '#features/templates/entry.ts'
import '#features/vault-insight/entry.ts'
import '#features/visual-maps/entry.ts'
import '#features/voice/entry.ts'
import '#sync/entry.ts'
import { startWindow } from '#shell/index.ts'

const root = document.getElementById('root')!

// The page that shows all parts never leaves the development build.
if (import.meta.env.DEV && new URLSearchParams(location.search).has('gallery'))
  void import('./gallery/start.tsx').then((gallery) => gallery.startGallery(root))
else startWindow(root)
