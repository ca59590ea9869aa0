import { fileURLToPath } from 'node:url'

/**
 * The built file of a helper process or worker, named after its source in a `processes` folder.
 * Forked programs can't read TypeScript, so tests use the built ones, too: `npm test` builds them first.
 */
export function processFile(name: string): string {
  const here = fileURLToPath(import.meta.url).replaceAll('\\', '/')
  const root = here.slice(0, here.lastIndexOf(here.endsWith('.ts') ? '/src/' : '/dist/'))
  return `${root}/dist/processes/${name}.js`
}
