/** For the `ref` of an element at the end of a list that is drawn step by step. Calls `grow` when the user comes near it. */
export const whenNear = (grow: () => void) => (end: Element | null) => {
  if (!end) return
  // On a busy machine it hears of several changes at once.
  const follow = (changes: IntersectionObserverEntry[]) => changes.some((change) => change.isIntersecting) && grow()
  const observer = new IntersectionObserver(follow, { scrollMargin: '600px' })
  observer.observe(end)
  return () => observer.disconnect()
}
