import { Lock } from 'lucide-react'
import { sendWindowEvent } from '../registry/window-events.ts'
import { Button, EmptyState } from '../ui/index.ts'

/** Stands in the place of a protected note, drawing or board without its password. */
export const LockedItem = ({ path }: { path: string }) => (
  <div className="middle">
    <EmptyState icon={Lock} title="This protected item is locked.">
      Click it in the sidebar to unlock it with your password.
      <Button onClick={() => sendWindowEvent('yorv:open-protected-item', { path })}>Unlock</Button>
    </EmptyState>
  </div>
)
