import { consume } from '../extensions/links-and-menus/pointer.ts'
import { element } from '../extensions/element.ts'

/** A button in the text; the editor keeps its selection, and the embed does not open for editing. */
export function actionButton(className: string, text: string, run: (event: MouseEvent) => void): HTMLButtonElement {
  const button = element('button', className, text)
  button.type = 'button'
  button.addEventListener('mousedown', consume)
  button.addEventListener('click', (event) => {
    consume(event)
    run(event)
  })
  return button
}
