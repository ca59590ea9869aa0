export const guardWorld = 'yorv-desktop'
export const guardBinding = 'yorvDesktopOpen'

/**
 * Runs apart from the page's own code in each of its documents.
 * A page never leaves itself: web addresses go to the user's browser, and files of its own origin are no pages.
 */
export const guardScript = `(() => {
  if (window !== window.top || window.__guarded) return
  window.__guarded = true
  const parse = (url) => { try { return new URL(url, location.href) } catch { return null } }
  const own = (url) => parse(url)?.origin === location.origin
  // Whatever slips through, and the window's close button, comes by here and is asked about outside.
  addEventListener('beforeunload', (event) => {
    event.preventDefault()
    // An open list or calendar has the keyboard. What it doesn't use goes to the browser, which closes the window at
    // Ctrl+W. A click would have closed the list first, so nobody has asked for the window to close.
    const list = document.querySelector(':is(select, input):is(:open)')
    window.__closedByKey = list !== null
    list?.blur()
    list?.focus()
  })
  window.navigation?.addEventListener('navigate', (event) => {
    const { url } = event.destination
    // What the page itself has made is saved, and the page stays.
    if (event.downloadRequest !== null && /^(blob|data):/.test(url)) return
    if (own(url) && parse(url).pathname === location.pathname) return
    event.preventDefault()
    if (!own(url)) ${guardBinding}(url)
  })
  const click = (event) => {
    const link = event.composedPath().find((node) => node.localName === 'a' && node.href)
    if (!link || event.defaultPrevented) return
    const elsewhere = (link.target && link.target !== '_self') || event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1
    if (!elsewhere) return
    event.preventDefault()
    if (!own(link.href)) ${guardBinding}(String(link.href))
  }
  addEventListener('click', click)
  addEventListener('auxclick', click)
})()`

/** In the page's own world: no new windows, and the guard above sees where they would have led. */
export const noWindowsScript = `(() => {
  if (window !== window.top) return
  window.open = (url) => {
    try {
      const target = new URL(url, location.href)
      if (target.origin !== location.origin) location.assign(target.href)
    } catch {}
    return null
  }
})()`
