import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import { aliases } from './scripts/aliases.js'
import { bundledText } from './scripts/bundled-text.js'
import { css } from './scripts/css.js'
import { drawingLibrary } from './scripts/drawing-library.js'

/** What a window loads only when it shows it, so that it starts quickly, however many features there are. */
const LATER = [
  {
    files: /\/src\/window\/features\/[^/]+\/(?!entry\.ts$)/,
    cure: "its feature's entry.ts has to import it with import()",
  },
  {
    files: /\/node_modules\/@codemirror\//,
    cure: 'an entry.ts may import only what works without it, such as #editor/commands/slash-command-registry.ts',
  },
]

const loadsLater: Plugin = {
  name: 'loads-later',
  generateBundle(_options, bundle) {
    const atStart = new Set<string>()
    const add = (name: string) => {
      const file = bundle[name]
      if (file?.type !== 'chunk' || atStart.has(name)) return
      atStart.add(name)
      for (const id of file.moduleIds) {
        const found = LATER.find(({ files }) => files.test(id))
        if (found) this.error(`${id} is loaded with the window: ${found.cure}`)
      }
      file.imports.forEach(add)
    }
    for (const file of Object.values(bundle)) {
      // The benchmark builds a page that begins with an editor.
      if (file.type === 'chunk' && file.isEntry && !file.facadeModuleId?.includes('/tests/')) add(file.fileName)
    }
  },
}

/** The page of every window. Names carry a hash, so that Chromium keeps them and their compiled code for good. */
export default defineConfig({
  root: import.meta.dirname,
  publicDir: 'src/window/public',
  plugins: [react(), bundledText, drawingLibrary(), loadsLater],
  resolve: { alias: aliases },
  css,
  build: {
    target: 'chrome120',
    outDir: 'dist/page',
    emptyOutDir: true,
    assetsDir: 'assets',
    // Fonts and icons stay files of the page's own address, which the content policy asks for.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 800,
  },
})
