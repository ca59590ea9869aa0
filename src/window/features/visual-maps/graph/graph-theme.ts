import { GRAPH_COLORS } from './graph-colors.ts'

/** The theme's tokens as a canvas understands them. */
export interface GraphTheme {
  nodes: readonly string[]
  edge: string
  text: string
  litEdge: string
  /** Over the part of the overview that is in view. */
  veil: string
  paper: string
  accent: string
  font: string
}

export function readGraphTheme(parent: HTMLElement): GraphTheme {
  const probe = parent.appendChild(document.createElement('i'))
  const style = getComputedStyle(probe)
  const resolve = (color: string) => {
    probe.style.color = color
    return style.color
  }
  const theme = {
    nodes: GRAPH_COLORS.map(resolve),
    edge: resolve('color-mix(in srgb, var(--text) 13%, transparent)'),
    text: resolve('var(--text)'),
    litEdge: resolve('var(--text-2)'),
    veil: resolve('color-mix(in srgb, var(--text) 4%, transparent)'),
    paper: resolve('var(--paper)'),
    accent: resolve('var(--accent)'),
    font: style.fontFamily,
  }
  probe.remove()
  return theme
}

/** Calls back when the settings or the system change the theme. */
export function followTheme(listener: () => void): () => void {
  const observer = new MutationObserver(listener)
  for (const element of [document.documentElement, document.body])
    observer.observe(element, { attributeFilter: ['class', 'style', 'data-theme'] })
  return () => observer.disconnect()
}
