import { Decoration } from '@codemirror/view'
import {
  dimmedSyntax,
  hiddenRange,
  isLineRangeRevealed,
  TextWidget,
  type LineDecorator,
} from '../live-preview/index.ts'
import { hangWrappedLines } from './hanging-lines.ts'
import './lists.css'

class BulletWidget extends TextWidget {
  override toDOM() {
    const bullet = document.createElement('span')
    bullet.className = 'cm-md-bullet'
    bullet.textContent = '•'
    return bullet
  }
}

const bullet = Decoration.replace({ widget: new BulletWidget() })
const listNumber = Decoration.mark({ class: 'cm-md-list-marker' })

export const decorateListLine: LineDecorator = (line, _, { state }) => {
  const found = /^(\s*)([-*+]|\d{1,9}[.)])(\s+)/.exec(line.text)
  if (!found) return false
  const [whole, indent = '', marker = ''] = found
  const from = line.lineStart + indent.length
  const markerTo = from + marker.length
  const to = line.lineStart + whole.length
  const isRevealed = isLineRangeRevealed(line, from, to)
  if (marker.length === 1)
    line.decorations.push({ from, to, decoration: isRevealed ? dimmedSyntax : bullet, priority: 5 })
  else {
    line.decorations.push(
      { from, to: markerTo, decoration: listNumber, priority: 5 },
      { from: markerTo, to, decoration: isRevealed ? dimmedSyntax : hiddenRange, priority: 5 },
    )
  }
  hangWrappedLines(line, state, indent.length, whole.length)
  return true
}
