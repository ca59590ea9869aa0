import { FileQuestion, FolderX } from 'lucide-react'
import { Suspense } from 'react'
import { fileViewFor } from '#core/registry/views.ts'
import { displayName } from '#core/services/note-titles.ts'
import { vaultController } from '#core/controllers/index.ts'
import { appStore } from '#core/stores/index.ts'
import { Button, EmptyState, Keys } from '#core/ui/index.ts'
import { newNote, startSearch, toggleSidebar } from '../boot/commands.ts'
import { useKeysOf } from '../boot/shortcuts.ts'
import type { MainContentProps } from '../frame/areas.ts'
import { Mark } from '../frame/mark.tsx'
import { useActivePath } from '../active-note.ts'
import { useShell } from '../shell-store.ts'
import { PageHead } from './page-head.tsx'
import './main-area.css'

const Welcome = () => (
  <div className="welcome">
    <Mark />
    <h1>Your notes, in a folder of your own</h1>
    <p>Choose a folder with Markdown files, or an empty one to begin. Yorv reads and writes them where they are.</p>
    <Button kind="main" onClick={() => void vaultController.openNewVault()}>
      Choose Folder
    </Button>
  </div>
)

function NothingOpen() {
  const entries = [
    ['New Note', useKeysOf('shortcuts.newNote'), newNote],
    ['Search', useKeysOf('shortcuts.findInFiles'), startSearch],
    ['Toggle Sidebar', useKeysOf('shortcuts.toggleSidebar'), toggleSidebar],
  ] as const
  return (
    <div className="start-keys">
      {entries.map(([name, keys, run]) => (
        <button key={name} type="button" className="row" onClick={run}>
          <span className="cut">{name}</span>
          <Keys>{keys}</Keys>
        </button>
      ))}
    </div>
  )
}

function Content({ path }: { path: string | null }) {
  const vault = useShell((state) => state.vault)
  const hasVault = appStore((state) => state.vaultPath !== null)
  if (vault !== 'starting' && !hasVault) return <div className="middle"><Welcome /></div>
  if (vault === 'missing')
    return (
      <div className="middle">
        <EmptyState icon={FolderX} title="The folder can't be opened">
          It may have been moved, or its disk is not connected
          <Button onClick={() => location.reload()}>Try again</Button>
          <Button kind="plain" onClick={() => void vaultController.openNewVault()}>Choose another folder</Button>
        </EmptyState>
      </div>
    )
  if (!path) return <div className="middle">{hasVault && <NothingOpen />}</div>
  const view = fileViewFor(path)
  if (!view)
    return (
      <>
        <PageHead path={path} />
        <div className="middle">
          <EmptyState icon={FileQuestion} title={displayName(path)}>
            Files of this kind can't be shown yet
          </EmptyState>
        </div>
      </>
    )
  return (
    <>
      <PageHead path={path} />
      <Suspense fallback={<div className="surface" />}>
        <view.View path={path} />
      </Suspense>
    </>
  )
}

export function MainArea(_props: MainContentProps) {
  const active = useActivePath()
  return (
    <main className="page">
      <Content path={active} />
    </main>
  )
}
