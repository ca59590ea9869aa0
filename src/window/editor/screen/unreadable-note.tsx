import { FileX } from 'lucide-react'
import { useEffect, useState } from 'react'
import { requireAppBridge } from '#core/runtime/index.ts'
import { Button, EmptyState } from '#core/ui/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { errorCode } from '#shared/result.ts'

function closeTabsOf(path: string) {
  const { tabs, closeTab } = appStore.getState()
  for (const tab of tabs) if (tab.path === path) closeTab(tab.id)
}

export function UnreadableNote({ path }: { path: string }) {
  const [isDenied, setDenied] = useState(false)
  useEffect(() => {
    // The editor only knows that the note could not be read, and not why.
    requireAppBridge()
      .readNoteText(path, {})
      .catch((error: unknown) => setDenied(['EACCES', 'EPERM'].includes(errorCode(error) ?? '')))
  }, [path])
  return (
    <div className="middle">
      <EmptyState icon={FileX} title="This note can't be read">
        {isDenied ? "You don't have permission to read this file" : 'It may have been moved or deleted outside Yorv'}
        <Button onClick={() => closeTabsOf(path)}>Close tab</Button>
      </EmptyState>
    </div>
  )
}
