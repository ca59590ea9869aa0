import { openOverlays } from '#core/registry/overlays.ts'
import { holdKeysFor } from '#core/focus/typed-ahead.ts'

/** What is typed while a template is being filled in is for the note, or for the next question of its scripts. */
export function holdKeysForTemplate(filling: Promise<unknown>): void {
  let release = () => {}
  const follow = () => {
    release()
    if (openOverlays.getState()['template-prompts']) return
    holdKeysFor(new Promise<boolean>((resolve) => (release = () => resolve(true))))
  }
  const stop = openOverlays.subscribe(follow)
  follow()
  const end = () => {
    stop()
    release()
  }
  filling.then(end, end)
}
