import { useEffect } from 'react'
import { canReadClipboard, readClipboard } from '#core/platform/index.ts'
import { inboxCaptures, type InboxCaptures } from '#core/registry/inbox-captures.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore } from '#core/workspace/index.ts'
import type { SettingsMap } from '#shared/settings/index.ts'

const EVERY = 3500

interface AmbientCaptureOptions {
  read?(): Promise<string>
  getInbox?(): InboxCaptures | undefined
  getSettings?(): SettingsMap
}

/** Files what the user copies in the inbox. What was copied last is known for as long as the window lives. */
export function createAmbientCapture(options: AmbientCaptureOptions = {}) {
  const {
    read = readClipboard,
    getInbox = inboxCaptures,
    getSettings = () => settingsStore.getState().settings,
  } = options
  let lastId: string | undefined
  let isBusy = false

  async function pass(inbox: InboxCaptures, isWanted: () => boolean): Promise<void> {
    const settings = inbox.readAmbientCaptureSettings(getSettings())
    const text = await read()
    if (!text.trim()) return
    const link = inbox.detectUrl(text)
    if (link && (!settings.url || link.canonicalId === lastId)) return
    const { url, pdf, image, code, text: words } = settings
    const capture = link
      ? await inbox.captureUrl(link.sourceUrl, 'clipboard')
      : inbox.classifyCapture(text, 'clipboard', { url, pdf, image, code, text: words, settings })
    if (!capture || capture.canonicalId === lastId || !isWanted()) return
    await inbox.storeInboxCapture(capture)
    lastId = capture.canonicalId
  }

  return async function capture(isWanted: () => boolean): Promise<void> {
    const inbox = getInbox()
    if (isBusy || !inbox) return
    isBusy = true
    try {
      await pass(inbox, isWanted)
    } catch (error) {
      console.warn('[ambientCapture] failed:', error)
    } finally {
      isBusy = false
    }
  }
}

const captureClipboard = createAmbientCapture()

export function useAmbientCapture(): void {
  const vaultPath = appStore((state) => state.vaultPath)
  useEffect(() => {
    if (!vaultPath || !canReadClipboard()) return
    let isWanted = true
    const capture = () => void captureClipboard(() => isWanted)
    capture()
    const timer = setInterval(capture, EVERY)
    return () => {
      isWanted = false
      clearInterval(timer)
    }
  }, [vaultPath])
}
