import { build } from 'vite'
import { aliases } from './aliases.js'

const SUFFIX = '?bundled'

/** `import code from './file.ts?bundled'` gives the file with all that it imports as one text of JavaScript. */
export const bundledText = {
  name: 'bundled-text',
  async load(id) {
    if (!id.endsWith(SUFFIX)) return null
    const entry = id.slice(0, -SUFFIX.length)
    const { output } = await build({
      configFile: false,
      logLevel: 'warn',
      resolve: { alias: aliases },
      build: {
        write: false,
        target: 'chrome120',
        copyPublicDir: false,
        modulePreload: false,
        rolldownOptions: { input: entry, output: { codeSplitting: false } },
      },
    })
    for (const file of output[0].moduleIds) this.addWatchFile(file)
    return `export default ${JSON.stringify(output[0].code)}`
  },
}
