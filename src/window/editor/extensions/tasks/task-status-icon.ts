import type { TaskMarkerStatus } from './task-marker-statuses.ts'

const contrast = 'var(--task-marker-icon-contrast, var(--paper))'
const box = '<rect x="3" y="3" width="18" height="18" rx="5"/>'
const filled = 'fill="currentColor" stroke="none"'

/** A disc with a character cut out. */
const glyph = (character: string, size = 14) =>
  `<circle cx="12" cy="12" r="10" ${filled}/><text x="12" y="12" dy=".36em" text-anchor="middle" fill="${contrast}" stroke="none" font-family="var(--font-ui)" font-weight="800" font-size="${size}">${character}</text>`

const thumb = `<path d="M2 11h4v11H2zM8 11l4-9c1.7 0 3 1.3 3 3v4h5a2 2 0 0 1 2 2.3l-1.4 9A2 2 0 0 1 18.6 22H8z" ${filled}/>`

const drawings: Record<TaskMarkerStatus, string> = {
  todo: box,
  in_progress: `${box}<path d="M12 3v18H8a5 5 0 0 1-5-5V8a5 5 0 0 1 5-5z" ${filled}/>`,
  done: `<rect x="3" y="3" width="18" height="18" rx="5" fill="currentColor"/><path d="m8 12.3 2.8 2.8L16.2 9" stroke="${contrast}" stroke-width="2.4"/>`,
  cancelled: '<path d="M5 12h14" stroke-width="3.4"/>',
  forwarded: `<path d="M6 4.5v15L20 12z" ${filled}/>`,
  scheduled: '<rect x="3" y="5" width="18" height="16" rx="3"/><path d="M3 10h18M8 2.5V7M16 2.5V7"/>',
  question: glyph('?'),
  important: `<path d="M12 2 23 21H1z" fill="currentColor"/><path d="M12 9v5M12 17.4v.1" stroke="${contrast}" stroke-width="2.4"/>`,
  star: `<path d="m12 2 3.1 6.3 6.9 1-5 4.9 1.2 6.8-6.2-3.2L5.8 21 7 14.2l-5-4.9 6.9-1z" ${filled}/>`,
  quote: glyph('“', 15),
  location: `<path d="M12 2a8 8 0 0 1 8 8c0 5.5-8 12-8 12S4 15.5 4 10a8 8 0 0 1 8-8z" ${filled}/><circle cx="12" cy="10" r="3" fill="${contrast}" stroke="none"/>`,
  bookmark: `<path d="M6 2h12a1 1 0 0 1 1 1v19l-7-5-7 5V3a1 1 0 0 1 1-1z" ${filled}/>`,
  information: glyph('i'),
  savings: glyph('$'),
  idea: '<path d="M9 18h6M10 21.5h4M8.5 15.5A6 6 0 1 1 15.5 15.5L15 18H9zM12 1v1.5M3 4l1.2 1M21 4l-1.2 1"/>',
  pros: thumb,
  cons: `<g transform="rotate(180 12 12)">${thumb}</g>`,
  fire: `<path d="M12.5 1.5c.5 4 5.5 6.5 6.5 12a7 7 0 1 1-13.5-.5c.5-2 1.5-3 2-4.5 1 .5 1.7 1.5 2 2.5C12 8.5 12.5 5 12.5 1.5z" ${filled}/>`,
  key: '<circle cx="7.5" cy="15.5" r="5"/><path d="m11 12 9.5-9.5M16 7l3.5 3.5"/>',
  win: '<path d="M3 8h18v4H3zM5 12v9h14v-9M12 8v13M12 8S10.5 3 7.5 3a2.5 2.5 0 0 0 0 5zM12 8s1.5-5 4.5-5a2.5 2.5 0 0 1 0 5z"/>',
  up: '<path d="m2 17 7-7 4.5 4.5L22 6M16 6h6v6"/>',
  down: '<path d="m2 7 7 7 4.5-4.5L22 18M16 18h6v-6"/>',
}

export function taskStatusIcon(status: TaskMarkerStatus): SVGElement {
  const template = document.createElement('template')
  template.innerHTML = `<svg viewBox="0 0 24 24" width="16" height="16" fill="none" stroke="currentColor" stroke-width="1.7" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${drawings[status]}</svg>`
  return template.content.firstElementChild as SVGElement
}
