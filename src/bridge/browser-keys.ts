import { shortcutKeyOf } from '#shared/shortcut-key.ts'

/** What closes, prints, saves, searches or inspects the page as a web page. Editing, zooming and the View menu keep their keys. */
function isBrowserKey(event: KeyboardEvent, mac: boolean): boolean {
  if (event.altKey) return false
  const key = shortcutKeyOf(event)
  if (/^f[13-7]$/.test(key) || (key === 'escape' && event.shiftKey)) return true
  if (!(mac ? event.metaKey : event.ctrlKey) || !/^[a-z]$/.test(key)) return false
  return !(event.shiftKey ? 'rvz' : 'acvxyz').includes(key)
}

/** The browser under the window gets none of its own keys, also where a dialog or a field keeps them from the workspace. */
export function holdBackBrowserKeys(mac: boolean): void {
  const watch = (event: KeyboardEvent) => {
    if (!isBrowserKey(event, mac)) return
    // Prevented keys count as spent, so it happens where the key's way ends, after all who listen there.
    const stop = new AbortController()
    const prevent = (passing: Event) => {
      if (passing === event && (event.cancelBubble || event.currentTarget === window)) event.preventDefault()
    }
    for (const place of event.composedPath()) place.addEventListener('keydown', prevent, { signal: stop.signal })
    setTimeout(() => stop.abort())
  }
  addEventListener('keydown', watch, true)
}
