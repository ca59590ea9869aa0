import { followLeftWords } from '../focus/typed-ahead.ts'
import { followUser } from './follow-user.ts'
import { isText } from './focus-text.ts'
import { addLeftWords } from './left-words.ts'

/**
 * For what is looked for or made before it opens, as on a slow disk: call this first, and later the returned function
 * instead of `open`. If the user has gone elsewhere by then, nothing opens over what they do there.
 */
export function openLater<Given extends unknown[]>(
  open: (path: string, ...given: Given) => void,
): (path: string, ...given: Given) => void {
  const hasUserLeft = followUser()
  const leftWords = followLeftWords()
  return (path, ...given) => {
    if (!hasUserLeft()) open(path, ...given)
    if (isText(path)) void addLeftWords(path, leftWords())
  }
}
