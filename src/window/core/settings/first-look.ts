/** Under this key the next start finds the look of the last one, before any program code runs: see first-look.js. */
const key = 'yorv.look'

export function rememberLook() {
  const { className, dir, lang, dataset } = document.documentElement
  const style = document.documentElement.getAttribute('style')
  localStorage.setItem(key, JSON.stringify({ class: className, style, dir, lang, 'data-theme': dataset.theme }))
}
