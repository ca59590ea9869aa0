import mermaid from 'mermaid'
import { diagramColors } from './diagram-theme.ts'

/** Elements and attributes that would load something. */
const loading = {
  FORBID_TAGS: ['style', 'img', 'image', 'picture', 'source', 'video', 'audio', 'svg', 'link', 'iframe'],
  FORBID_ATTR: ['src', 'srcset', 'style', 'background', 'poster'],
}
const loadingTag = new RegExp(`</?(?:${loading.FORBID_TAGS.join('|')})\\b[^>]*>`, 'gi')
const noPicture = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='

/** A diagram may name pictures and styles of the web; nobody asked for a request when the note was opened. */
const withoutRequests = (text: string): string =>
  text
    .replace(loadingTag, ' ')
    .replace(/@\{[^}]*(?:\}|$)/g, (shape) =>
      shape.replace(/(["']?\bimg["']?\s*:\s*)(?:"[^"]*"|'[^']*'|[^\s,}]+)/gi, `$1"${noPicture}"`),
    )
    .replace(/\burl\(\s*(?:["']\s*)?(?:https?:)?\/\/[^)]*(?:\)|$)/gi, 'none')

/** Lines and their labels have to be seen on every theme's paper. */
const readable = `
.flowchart-link, .relation, .transition, .messageLine0, .messageLine1, .relationshipLine { stroke: var(--text-3) }
.marker, .arrowMarkerPath, marker path { stroke: var(--text-3) }
.marker:not(.er), .arrowMarkerPath { fill: var(--text-3) }
.edgeLabel, .edgeLabel p, .edgeLabel rect, .labelBkg, .image-shape p, .icon-shape p { color: var(--text-2); fill: var(--text-2); background-color: var(--paper) }
.edgeLabel rect { fill: var(--paper); opacity: 1 }
.pieTitleText, .legend text { fill: var(--text) }
.pieCircle, .pieOuterCircle { stroke: var(--paper) }`

let configuredFor: boolean | null = null

/** The theme is set once for all diagrams until it changes. */
function configure(isLight: boolean) {
  if (configuredFor === isLight) return
  configuredFor = isLight
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    suppressErrorRendering: true,
    fontFamily: 'var(--font-ui)',
    flowchart: { padding: 20, nodeSpacing: 50, rankSpacing: 50 },
    theme: 'base',
    themeVariables: diagramColors(isLight),
    themeCSS: readable,
    dompurifyConfig: loading,
    // What a diagram may not set for itself.
    secure: [
      'secure',
      'securityLevel',
      'startOnLoad',
      'maxTextSize',
      'maxEdges',
      'suppressErrorRendering',
      'dompurifyConfig',
      'themeCSS',
      'fontFamily',
      'altFontFamily',
    ],
  })
}

/** The address of a picture can be written in more ways than `withoutRequests` finds, so Mermaid reads it. */
async function assertLoadsNothing(text: string): Promise<void> {
  const { db } = await mermaid.mermaidAPI.getDiagramFromText(text)
  const shapes = (db as { getData?(): { nodes: { img?: string }[] } }).getData?.().nodes ?? []
  if (shapes.some(({ img }) => img && !img.startsWith('data:')))
    throw new Error('The diagram has a picture from the web, which Yorv does not load.')
}

/** The markup of a diagram under an id of its own. Rejects with what is wrong with the text. */
export async function renderDiagram(id: string, text: string, isLight: boolean, width: number): Promise<string> {
  configure(isLight)
  // Diagrams are measured while they are drawn; some take the width of what holds them.
  const bench = document.createElement('div')
  bench.style.cssText = `position:fixed;visibility:hidden;inset:0 auto auto -10000px;width:${width}px`
  document.body.append(bench)
  try {
    const safe = withoutRequests(text)
    await assertLoadsNothing(safe)
    return (await mermaid.render(id, safe, bench)).svg
  } finally {
    bench.remove()
  }
}
