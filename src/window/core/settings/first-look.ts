/** Under this key the next start finds the look of the last one, before any program code runs: see first-look.js. */
const key = 'yorv.look'

export function rememberLook() {
  const { className, dir, lang, dataset } = document.documentElement
  // The next start shows the main window first, and the small ones keep the language of their own start.
  if (dataset.start === 'capture') return
  const style = document.documentElement.getAttribute('style')
  localStorage.setItem(key, JSON.stringify({ class: className, style, dir, lang, 'data-theme': dataset.theme }))
}
