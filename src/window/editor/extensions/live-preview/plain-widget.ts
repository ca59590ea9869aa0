import { WidgetType } from '@codemirror/view'

/** A widget that is drawn from its fields alone: while they stay the same, so does its element. */
export abstract class PlainWidget extends WidgetType {
  override eq(other: this): boolean {
    for (const field in this) if (other[field] !== this[field]) return false
    return true
  }
}

const CONTROLS = 'a, button, summary, audio, video'

/** Whether an event in a widget is for one of its links or controls, and not for the editor. */
export function isForControl(event: Event): boolean {
  if (!(event.target instanceof Element)) return false
  // The editor follows links to notes at the click. A cursor that moves there before would end the click.
  if (event.target.closest('.cm-wikilink'))
    return event instanceof MouseEvent && event.type === 'mousedown' && event.button === 0
  return event.target.closest(CONTROLS) !== null
}

/** A widget that shows a piece of text in another form. A click puts the cursor there, as in the text around it. */
export abstract class TextWidget extends PlainWidget {
  override ignoreEvent(event: Event): boolean {
    return isForControl(event)
  }
}
