import { turnOf } from '#shared/shortcut-key.ts'

type Field = HTMLInputElement | HTMLTextAreaElement

interface Edit {
  at: number
  removed: string
  added: string
}

const MOST_EDITS = 200

const fieldOf = (target: EventTarget | null): Field | null =>
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLInputElement && /^(?:text|search|url|tel)$/.test(target.type))
    ? target
    : null

function editBetween(before: string, after: string): Edit {
  const shorter = Math.min(before.length, after.length)
  let at = 0
  while (at < shorter && before[at] === after[at]) at++
  let same = 0
  while (same < shorter - at && before.at(-1 - same) === after.at(-1 - same)) same++
  return { at, removed: before.slice(at, before.length - same), added: after.slice(at, after.length - same) }
}

/** What was typed in one field. The list begins anew when the program itself changes the text. */
class FieldEdits {
  #text: string
  /** The text before the last edit, which grows while the user types on. */
  #before = ''
  #kind = ''
  #cursor: number | null = null
  #done: Edit[] = []
  #undone: Edit[] = []
  #isTravelling = false
  readonly #field: Field

  constructor(field: Field) {
    this.#field = field
    this.#text = field.value
  }

  get isEmpty(): boolean {
    this.compare()
    return !this.#done.length && !this.#undone.length
  }

  compare(): void {
    if (this.#text === this.#field.value) return
    this.#text = this.#field.value
    this.#done = []
    this.#undone = []
  }

  /** Words are undone one by one. */
  add({ inputType, isComposing }: InputEvent): void {
    if (this.#isTravelling) return
    const { value, selectionEnd } = this.#field
    const { at, removed, added } = editBetween(this.#text, value)
    const kind = isComposing ? 'compose' : removed && added ? '' : inputType.slice(0, 6)
    const isNextWord = /\S/.test(added) && /\s/.test(this.#text[at - 1] ?? '')
    const goesOn = isComposing || ((at === this.#cursor || at + removed.length === this.#cursor) && !isNextWord)
    if (kind && kind === this.#kind && goesOn) this.#done.pop()
    else this.#before = this.#text
    const edit = editBetween(this.#before, value)
    // A composed word may be given up, and a clipboard be empty.
    const isEdit = edit.removed !== edit.added
    if (isEdit) this.#done.push(edit)
    if (this.#done.length > MOST_EDITS) this.#done.shift()
    this.#undone = []
    this.#text = value
    this.#kind = isEdit ? kind : ''
    this.#cursor = selectionEnd
  }

  travel(isRedo: boolean): void {
    this.compare()
    const edit = (isRedo ? this.#undone : this.#done).pop()
    if (!edit || this.#field.readOnly) return
    const { at, removed, added } = edit
    const [old, text] = isRedo ? [removed, added] : [added, removed]
    this.#field.setSelectionRange(at, at + old.length)
    this.#isTravelling = true
    // As if typed, so that the field saves it and shows the place.
    if (text) document.execCommand('insertText', false, text)
    else document.execCommand('delete')
    this.#isTravelling = false
    this.#text = this.#field.value
    this.#kind = ''
    const other = isRedo ? this.#done : this.#undone
    other.push(edit)
  }
}

/**
 * The browser has one list of what was typed in the whole page: Ctrl+Z in one card would take words out of another one,
 * and after a click on a task out of the open note. With this, each field undoes its own typing, and nothing is undone
 * while no text has the focus. Editors have lists of their own.
 */
export function undoInTexts(): void {
  const known = new WeakMap<Field, FieldEdits>()
  function editsOf(field: Field): FieldEdits {
    const edits = known.get(field) ?? new FieldEdits(field)
    known.set(field, edits)
    return edits
  }
  const compare = ({ target }: Event) => {
    const field = fieldOf(target)
    if (field) editsOf(field).compare()
  }
  const options = { capture: true }
  addEventListener('focusin', compare, options)
  addEventListener('beforeinput', compare, options)
  addEventListener(
    'input',
    (event) => {
      const field = fieldOf(event.target)
      if (field && event instanceof InputEvent) editsOf(field).add(event)
    },
    options,
  )
  // The browser sends no event for a redo, since it has undone nothing itself.
  addEventListener('keydown', (event) => {
    const field = fieldOf(event.target)
    const way = turnOf(event)
    if (!way || event.defaultPrevented) return
    // The browser can't select in these. Whoever writes a password doesn't mean what they did to a note before.
    if (event.target instanceof HTMLInputElement && /^(?:password|email)$/.test(event.target.type))
      event.preventDefault()
    if (!field) return
    // Then the key is for what has the field, such as a board.
    if (editsOf(field).isEmpty) return
    event.preventDefault()
    editsOf(field).travel(way === 'redo')
  })
  // For menus, and for all elements that are no such fields. The key press itself is not cancelled for those, since drawings
  // and shortcuts use it.
  addEventListener(
    'beforeinput',
    (event) => {
      if (!event.inputType.startsWith('history')) return
      const { activeElement } = document
      const field = fieldOf(activeElement)
      if (activeElement instanceof HTMLElement && activeElement.isContentEditable) return
      event.preventDefault()
      // Otherwise the editor would undo its own last step.
      event.stopImmediatePropagation()
      if (field) queueMicrotask(() => editsOf(field).travel(event.inputType === 'historyRedo'))
    },
    options,
  )
}
