import inter from '#core/ui/theme/fonts/inter.woff2'
import jetBrainsMono from '#core/ui/theme/fonts/jetbrains-mono.woff2'

const FONTS = { Inter: inter, 'Yorv Code': jetBrainsMono }

/** For a document that reaches no file of the program, such as one that is printed. */
export async function bundledFontFace(family: keyof typeof FONTS): Promise<string> {
  const file = await (await fetch(FONTS[family])).blob()
  const data = await new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(file)
  })
  return `@font-face { font-family: '${family}'; font-weight: 100 900; src: url(${data}) format('woff2') }`
}
