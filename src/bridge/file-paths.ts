/**
 * Page code asks for the path of a dropped or picked file and needs it at once, but only the main process can
 * find it. So the event is held back, the paths are looked up, and the event is sent again.
 */
export function trackFilePaths(lookUp: (variable: string) => Promise<string[]>): (file: File) => string {
  const paths = new WeakMap<File, string>()
  let lookUps = 0

  async function learn(files: File[]) {
    // The browser names the path of a file only to a debugger of the page, and finds it by a global variable.
    const variable = `droppedFiles${++lookUps}`
    Object.defineProperty(window, variable, { value: files, configurable: true })
    try {
      const found = await lookUp(variable)
      files.forEach((file, index) => paths.set(file, found[index] ?? ''))
    } catch (error) {
      console.warn('[Bridge] Paths of files could not be found:', error)
    } finally {
      Reflect.deleteProperty(window, variable)
    }
  }

  window.addEventListener(
    'drop',
    (event) => {
      const { dataTransfer, target } = event
      if (!event.isTrusted || !dataTransfer?.files.length || !target) return
      event.preventDefault()
      event.stopImmediatePropagation()
      const files = [...dataTransfer.files]
      const copy = new DataTransfer()
      for (const type of dataTransfer.types) if (type !== 'Files') copy.setData(type, dataTransfer.getData(type))
      for (const file of files) copy.items.add(file)
      void learn(files).then(() => {
        // The copy may hand out objects of its own.
        ;[...copy.files].forEach((file, index) => paths.set(file, paths.get(files[index]!) ?? ''))
        target.dispatchEvent(new DragEvent('drop', { ...placeOf(event), dataTransfer: copy }))
      })
    },
    true,
  )

  window.addEventListener(
    'change',
    (event) => {
      const input = event.target
      if (!event.isTrusted || !(input instanceof HTMLInputElement) || !input.files?.length) return
      event.stopImmediatePropagation()
      void learn([...input.files]).then(() => input.dispatchEvent(new Event('change', { bubbles: true })))
    },
    true,
  )

  return (file) => paths.get(file) ?? ''
}

const placeOf = (event: DragEvent): DragEventInit => ({
  bubbles: true,
  cancelable: true,
  composed: true,
  view: event.view,
  clientX: event.clientX,
  clientY: event.clientY,
  screenX: event.screenX,
  screenY: event.screenY,
  ctrlKey: event.ctrlKey,
  shiftKey: event.shiftKey,
  altKey: event.altKey,
  metaKey: event.metaKey,
})
