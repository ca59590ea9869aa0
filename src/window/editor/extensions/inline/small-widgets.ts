import { WidgetType } from '@codemirror/view'
import { decodeEntities } from './entities.ts'

/** A line break of the source that counts as a blank. */
export class SoftBreakWidget extends WidgetType {
  override eq() {
    return true
  }
  override toDOM() {
    const space = document.createElement('span')
    space.className = 'cm-soft-break'
    space.textContent = ' '
    return space
  }
}

export class EntityWidget extends WidgetType {
  readonly source: string
  constructor(source: string) {
    super()
    this.source = source
  }
  override eq(other: EntityWidget) {
    return other.source === this.source
  }
  override toDOM() {
    const element = document.createElement('span')
    element.textContent = decodeEntities(this.source)
    return element
  }
}

/** Inline code over several lines of the source, drawn on one. */
export class InlineCodeWidget extends WidgetType {
  readonly content: string
  constructor(content: string) {
    super()
    this.content = content
  }
  override eq(other: InlineCodeWidget) {
    return other.content === this.content
  }
  override toDOM() {
    const code = document.createElement('code')
    code.className = 'cm-md-code'
    code.textContent = this.content
    return code
  }
}
