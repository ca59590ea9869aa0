import { PlainWidget } from '../live-preview/index.ts'
import { decodeEntities } from './entities.ts'

/** A line break of the source that counts as a blank. */
export class SoftBreakWidget extends PlainWidget {
  override toDOM() {
    const space = document.createElement('span')
    space.className = 'cm-soft-break'
    space.textContent = ' '
    return space
  }
}

export class EntityWidget extends PlainWidget {
  readonly source: string
  constructor(source: string) {
    super()
    this.source = source
  }
  override toDOM() {
    const element = document.createElement('span')
    element.textContent = decodeEntities(this.source)
    return element
  }
}

/** Inline code over several lines of the source, drawn on one. */
export class InlineCodeWidget extends PlainWidget {
  readonly content: string
  constructor(content: string) {
    super()
    this.content = content
  }
  override toDOM() {
    const code = document.createElement('code')
    code.className = 'cm-md-code'
    code.textContent = this.content
    return code
  }
}
