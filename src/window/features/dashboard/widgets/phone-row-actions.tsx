import { X } from 'lucide-react'
import { useRef, useState } from 'react'
import { notesController } from '#core/notes/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { askText, BottomSheet, Button, confirmAction, IconButton } from '#core/ui/index.ts'
import { dashboardController, uiController } from '#core/workspace/index.ts'
import { noteBaseName } from '#shared/paths/index.ts'

const RECENT_ACTIVITY_LONG_PRESS_MS = 500

async function renameNote(path: string): Promise<void> {
  const name = await askText({ title: 'Rename note', value: noteBaseName(path) })
  if (name === null || name === noteBaseName(path)) return
  const { success, error } = await notesController.rename(path, name)
  if (success) dashboardController.recentActivityRenameSucceeded()
  else uiController.showToast(error ?? 'Could not rename the note', 'error')
}

/** Returns false if the user has cancelled. */
async function deleteNotes(paths: readonly string[]): Promise<boolean> {
  const what = paths.length === 1 ? `"${noteBaseName(paths[0]!)}"` : `${paths.length} notes`
  const hasTrash = settingsStore.getState().getSetting('files.trashInsteadOfDelete')
  const text = `${what} will be ${hasTrash ? 'moved to trash' : 'deleted permanently'}.`
  if (!(await confirmAction({ title: 'Delete', text, action: 'Delete', danger: true }))) return false
  let deleted = 0
  for (const path of paths) {
    if (await notesController.delete(path, { closeTabs: true })) deleted++
    else uiController.showToast(`Could not delete "${noteBaseName(path)}"`, 'error')
  }
  if (deleted) dashboardController.recentActivityDeleteSucceeded(deleted)
  return true
}

/**
 * On phones, a row that is held down offers to rename or delete its note, or to choose several. `paths` are the notes
 * in the list.
 */
export function usePhoneRowActions(paths: readonly string[]) {
  const [held, setHeld] = useState<string | null>(null)
  const [marked, setMarked] = useState<readonly string[] | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const wasHeld = useRef(false)
  // A note that has left the list must not be deleted unseen.
  const chosen = marked && paths.filter((path) => marked.includes(path))

  function press(path: string) {
    wasHeld.current = false
    if (chosen || !isNativeMobile()) return
    timer.current = setTimeout(() => {
      wasHeld.current = true
      dashboardController.recentActivityLongPressed()
      setHeld(path)
    }, RECENT_ACTIVITY_LONG_PRESS_MS)
  }
  const release = () => clearTimeout(timer.current)
  const toggle = (path: string) =>
    setMarked(chosen?.includes(path) ? chosen.filter((other) => other !== path) : [...(chosen ?? []), path])

  const rowProps = (path: string, open: () => void) => ({
    'aria-pressed': chosen ? chosen.includes(path) : undefined,
    onPointerDown: () => press(path),
    onPointerUp: release,
    // The finger scrolls.
    onPointerCancel: release,
    onClick() {
      if (chosen) toggle(path)
      else if (!wasHeld.current) open()
    },
  })

  const act = (action: 'rename' | 'delete' | 'multi_select', run: (path: string) => unknown) => () => {
    dashboardController.recentActivityAction(action)
    void run(held!)
  }
  const sheet = (
    <BottomSheet
      open={held !== null}
      title={held === null ? undefined : noteBaseName(held)}
      actions={[
        { id: 'rename', label: 'Rename', onPress: act('rename', renameNote) },
        { id: 'delete', label: 'Delete', destructive: true, onPress: act('delete', (path) => deleteNotes([path])) },
        { id: 'several', label: 'Select multiple', onPress: act('multi_select', (path) => setMarked([path])) },
        { id: 'cancel', label: 'Cancel', onPress() {} },
      ]}
      onClose={() => setHeld(null)}
    />
  )
  const leave = () => setMarked(null)
  const tools = chosen && (
    <>
      <Button
        kind="danger"
        disabled={!chosen.length}
        onClick={() => void deleteNotes(chosen).then((isDone) => isDone && leave())}
      >
        Delete
      </Button>
      <IconButton icon={X} label="Cancel" onClick={leave} />
    </>
  )
  return { rowProps, sheet, fact: chosen ? `${chosen.length} selected` : undefined, tools }
}
