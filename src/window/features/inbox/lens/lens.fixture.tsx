import { uiStore } from '#core/workspace/index.ts'
import InboxLens from './inbox-lens.tsx'

/** The lens, and the window's message. */
export default function LensWithMessage() {
  const message = uiStore((state) => state.toast?.message)
  return (
    <main>
      <InboxLens />
      <output>{message}</output>
    </main>
  )
}
