let decoder: HTMLTextAreaElement | undefined

/** "&amp;" as "&", the way a page reads it. */
export function decodeEntities(text: string): string {
  if (!text.includes('&')) return text
  decoder ??= document.createElement('textarea')
  decoder.innerHTML = text.replaceAll('<', '&lt;')
  return decoder.value
}
