import { WidgetType } from '@codemirror/view'

/** A widget that is drawn from its fields alone: while they stay the same, so does its element. */
export abstract class PlainWidget extends WidgetType {
  override eq(other: this): boolean {
    for (const field in this) if (other[field] !== this[field]) return false
    return true
  }
}
