import { fileURLToPath } from 'node:url'

const at = (folder) => fileURLToPath(new URL(`../src/${folder}`, import.meta.url))

/** The same short names as in tsconfig.json. */
export const aliases = {
  '#shared': at('shared'),
  '#desktop': at('desktop'),
  '#main': at('main-process'),
  '#core': at('window/core'),
  '#settings': at('window/settings'),
  '#shell': at('window/shell'),
  '#editor': at('window/editor'),
  '#workers': at('window/workers'),
  '#features': at('window/features'),
  '#sync': at('window/sync'),
  '#tests': at('../tests'),
}
