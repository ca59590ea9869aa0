import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { aliases } from './scripts/aliases.js'

/** The page of every window. Names carry a hash, so that Chromium keeps them and their compiled code for good. */
export default defineConfig({
  root: import.meta.dirname,
  publicDir: 'src/window/public',
  plugins: [react()],
  resolve: { alias: aliases },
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
