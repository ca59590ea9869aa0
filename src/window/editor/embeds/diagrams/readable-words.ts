/** Red, green and blue from 0 to 255, and the opacity from 0 to 1. */
type Color = readonly [number, number, number, number]

/** Words with less contrast are hard to read. Their colour stays all the same if another one would hardly help. */
const GOOD_CONTRAST = 4.5
const WORTHWHILE = 1.35
const DARK: Color = [30, 41, 59, 1]
const LIGHT: Color = [248, 250, 252, 1]

const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!
const colors = new Map<string, Color>()

/** Reads every way to write a colour, as the browser does. */
function colorOf(text: string): Color {
  let color = colors.get(text)
  if (color) return color
  canvas.clearRect(0, 0, 1, 1)
  canvas.fillStyle = 'transparent'
  canvas.fillStyle = text
  canvas.fillRect(0, 0, 1, 1)
  const [red, green, blue, opacity] = canvas.getImageData(0, 0, 1, 1).data
  colors.set(text, (color = [red!, green!, blue!, opacity! / 255]))
  return color
}

const over = (top: Color, below: Color, opacity = 1): Color => {
  const share = top[3] * opacity
  const mix = (at: 0 | 1 | 2) => top[at] * share + below[at] * (1 - share)
  return [mix(0), mix(1), mix(2), 1]
}

function brightness([red, green, blue]: Color): number {
  const [r, g, b] = [red, green, blue].map((value) => {
    const part = value / 255
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  return 0.2126 * r + 0.7152 * g + 0.0722 * b
}

function contrast(one: Color, other: Color): number {
  const [dark, light] = [brightness(one), brightness(other)].toSorted((a, b) => a - b) as [number, number]
  return (light + 0.05) / (dark + 0.05)
}

/** The colour of a fill or stroke. A gradient counts as the mean of its colours. */
function paintOf(svg: SVGSVGElement, paint: string): Color | null {
  if (paint === 'none') return null
  const id = /^url\("?#([^")]+)"?\)/.exec(paint)?.[1]
  if (!id) return colorOf(paint)
  const stops = [...svg.querySelectorAll(`#${CSS.escape(id)} stop`)].map((stop) =>
    colorOf(getComputedStyle(stop).stopColor),
  )
  if (!stops.length) return null
  const mean = (at: 0 | 1 | 2 | 3) => stops.reduce((sum, color) => sum + color[at], 0) / stops.length
  return [mean(0), mean(1), mean(2), mean(3)]
}

interface Shape {
  element: SVGGeometryElement
  box: DOMRect
  line: number
}

const isIn = ({ left, right, top, bottom }: DOMRect, { x, y }: DOMPoint, margin: number) =>
  x >= left - margin && x <= right + margin && y >= top - margin && y <= bottom + margin

/** What a shape paints at a point of the page, over what is there. */
function paintedOver(svg: SVGSVGElement, { element, box, line }: Shape, point: DOMPoint, below: Color): Color {
  if (!isIn(box, point, line)) return below
  const own = point.matrixTransform(element.getScreenCTM()!.inverse())
  const style = getComputedStyle(element)
  const opacity = Number(style.opacity)
  const fill = element.isPointInFill(own) && paintOf(svg, style.fill)
  const filled = fill ? over(fill, below, opacity * Number(style.fillOpacity)) : below
  const stroke = line > 1 && element.isPointInStroke(own) && paintOf(svg, style.stroke)
  return stroke ? over(stroke, filled, opacity * Number(style.strokeOpacity)) : filled
}

const hasWords = ({ childNodes }: Element) =>
  [...childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.nodeValue!.trim())

/**
 * Gives words another colour that could not be read on what is below them: diagrams have colours of their own, which
 * don't go with every theme, and anybody can set more.
 */
export function makeWordsReadable(svg: SVGSVGElement, paper: string): void {
  const shapes: Shape[] = []
  const changes: [words: SVGElement | HTMLElement, property: string, ink: Color][] = []
  for (const element of svg.querySelectorAll<SVGElement | HTMLElement>('*')) {
    if (element instanceof SVGGeometryElement) {
      const box = element.getBoundingClientRect()
      const style = getComputedStyle(element)
      const line = style.stroke === 'none' ? 0 : Number.parseFloat(style.strokeWidth) / 2
      if (box.width || box.height) shapes.push({ element, box, line })
    } else if (hasWords(element) && !element.closest('style, title, desc, defs, switch > :not(:first-child)')) {
      const { left, top, width, height } = element.getBoundingClientRect()
      if (!width) continue
      const point = new DOMPoint(left + width / 2, top + height / 2)
      let ground = shapes.reduce((below, shape) => paintedOver(svg, shape, point, below), colorOf(paper))
      const boxes: Element[] = []
      for (let at: Element | null = element; at instanceof HTMLElement; at = at.parentElement) boxes.unshift(at)
      for (const box of boxes) ground = over(colorOf(getComputedStyle(box).backgroundColor), ground)
      const property = element instanceof HTMLElement ? 'color' : 'fill'
      const words = over(colorOf(getComputedStyle(element)[property]), ground)
      const before = contrast(words, ground)
      if (before >= GOOD_CONTRAST) continue
      const ink = contrast(DARK, ground) > contrast(LIGHT, ground) ? DARK : LIGHT
      if (contrast(ink, ground) >= before * WORTHWHILE) changes.push([element, property, ink])
    }
  }
  for (const [words, property, ink] of changes)
    words.style.setProperty(property, `rgb(${ink.slice(0, 3).join(' ')})`, 'important')
}
