/** In radii of the node. */
const REACH = 3
const SIDE = 128
/** How strong the light is, from the middle outwards. */
const STOPS = [
  [0, 0.55],
  [0.35, 0.22],
  [0.7, 0.06],
  [1, 0],
] as const

/**
 * One picture for each colour, which all graphs of the window share. A gradient for each node would slow down every
 * frame.
 */
const glowSpriteCache = new Map<string, OffscreenCanvas>()

function getGlowSprite(color: string): OffscreenCanvas {
  const cached = glowSpriteCache.get(color)
  if (cached) return cached
  const sprite = new OffscreenCanvas(SIDE, SIDE)
  const context = sprite.getContext('2d')!
  const light = context.createRadialGradient(SIDE / 2, SIDE / 2, 0, SIDE / 2, SIDE / 2, SIDE / 2)
  for (const [place, opacity] of STOPS) light.addColorStop(place, `rgb(0 0 0 / ${opacity})`)
  context.fillStyle = light
  context.fillRect(0, 0, SIDE, SIDE)
  context.globalCompositeOperation = 'source-in'
  context.fillStyle = color
  context.fillRect(0, 0, SIDE, SIDE)
  glowSpriteCache.set(color, sprite)
  return sprite
}

/** The light around a node in focus. */
export function drawGlow(context: CanvasRenderingContext2D, x: number, y: number, radius: number, color: string): void {
  const reach = REACH * radius
  context.drawImage(getGlowSprite(color), x - reach, y - reach, 2 * reach, 2 * reach)
}
