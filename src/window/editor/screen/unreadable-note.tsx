import { FileX } from 'lucide-react'
import { useReadFailure } from '#core/open-files/index.ts'
import { Button, EmptyState } from '#core/ui/index.ts'
import { appStore } from '#core/workspace/index.ts'

function closeTabsOf(path: string) {
  const { tabs, closeTab } = appStore.getState()
  for (const tab of tabs) if (tab.path === path) closeTab(tab.id)
}

export function UnreadableNote({ path }: { path: string }) {
  const failure = useReadFailure(path)
  return (
    <div className="middle">
      <EmptyState icon={FileX} title="This note can't be read">
        {failure ?? 'It may have been moved or deleted outside Yorv'}
        <Button onClick={() => closeTabsOf(path)}>Close tab</Button>
      </EmptyState>
    </div>
  )
}
