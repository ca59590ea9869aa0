import { Inbox } from 'lucide-react'
import { dashboardLenses } from '#core/registry/views.ts'
import { registerWindowService } from '#core/registry/window-services.ts'

dashboardLenses.add({
  id: 'inbox',
  title: 'Inbox',
  icon: Inbox,
  badge: 'Beta',
  load: () => import('./lens/inbox-lens.tsx'),
})

registerWindowService(async () => (await import('./ambient-capture.ts')).followClipboard())
