import { join } from 'node:path'
import { build } from 'vite'
import { aliases } from '../scripts/aliases.js'
import { bundledText } from '../scripts/bundled-text.js'

/** The page's own code as a script that sets `window.built`, for what no screen of a window calls. */
export async function moduleForPage(entry: string): Promise<string> {
  const built = await build({
    configFile: false,
    logLevel: 'error',
    plugins: [bundledText],
    resolve: { alias: aliases },
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry: join(import.meta.dirname, '..', entry), formats: ['iife'], name: 'built' } },
  })
  return `${(built as { output: { code: string }[] }[])[0]!.output[0]!.code}; window.built = built`
}
