import { requireAppBridge } from '#core/runtime/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'

/** The dialog of the main window and the small window each have a text of their own. */
type Place = 'dialog' | 'window'

const STORE_DELAY = 1000

let text = ''
let place: Place | null = null
let stored: { path: string; text: string } | null = null
let timer: ReturnType<typeof setTimeout> | undefined
let loading: Promise<void> | undefined

/** Kept like the unsaved text of a note, under a path where there is none: it stands neither in the vault nor in the index. */
const storePath = () => {
  const { vaultPath } = appStore.getState()
  return vaultPath && place ? `${vaultPath}/.yorv/unsaved-capture-${place}` : null
}

async function store(): Promise<void> {
  clearTimeout(timer)
  timer = undefined
  const path = storePath()
  const before = stored
  if (!path || (before?.path === path && before.text === text)) return
  const bridge = requireAppBridge()
  stored = { path, text }
  // The vault was changed meanwhile.
  if (before && before.path !== path) await bridge.forgetUnsavedText(before.path)
  await (text.trim() ? bridge.keepUnsavedText(path, text) : bridge.forgetUnsavedText(path))
}

const warn = (error: unknown) => console.warn('[QuickCapture] The unsaved text was not kept:', error)

async function load(from: Place): Promise<void> {
  place = from
  addEventListener(SAVE_EVENT, (event) => {
    const { path, wait } = (event as CustomEvent<SaveRequest>).detail
    if (path === undefined) wait(store())
  })
  const path = storePath()
  const found = path && (await requireAppBridge().findUnsavedText(path))
  if (!found) return
  text = found
  stored = { path, text }
}

/** What was written and not saved is there again the next time, however the form was closed or the program ended. */
export const unsavedCapture = {
  get text() {
    return text
  },
  get isBlank() {
    return text.trim() === ''
  },
  write(next: string): void {
    text = next
    timer ??= setTimeout(() => void store().catch(warn), STORE_DELAY)
  },
  /** What was saved must not be there again after a crash. */
  saved(left: string): void {
    text = left
    void store().catch(warn)
  },
  /** Before the first form. */
  load: (from: Place): Promise<void> => (loading ??= load(from).catch(warn)),
}
