import { ViewPlugin } from '@codemirror/view'

/** In milliseconds. */
const PAUSE = 600

/**
 * The cursor blinks only while nobody types: the editor restarts the animation with every key, which takes longer than
 * drawing the letter.
 */
export const steadyCursor = ViewPlugin.define(({ scrollDOM }) => {
  let timer: ReturnType<typeof setTimeout>
  return {
    update({ transactions }) {
      if (!transactions.some(({ selection }) => selection)) return
      clearTimeout(timer)
      scrollDOM.dataset.typing = ''
      timer = setTimeout(() => delete scrollDOM.dataset.typing, PAUSE)
    },
  }
})
