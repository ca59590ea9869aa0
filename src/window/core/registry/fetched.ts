import { createElement, useLayoutEffect, useState, type ComponentType, type ReactNode } from 'react'

/**
 * As `lazy`, but drawn as soon as it is there, and nothing until then. React lets every fallback stand for a while,
 * even when nothing has to be waited for.
 */
export function fetched<Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>) {
  let ready: ComponentType<Props> | undefined
  async function fetch() {
    const module = await load()
    ready = module.default
    return module
  }
  function Screen(props: Props): ReactNode {
    const [Shown, setShown] = useState(() => ready)
    useLayoutEffect(() => {
      if (Shown) return
      fetch().then(
        () => setShown(() => ready),
        // Thrown while drawing, it reaches the error boundary.
        (error: unknown) =>
          setShown(() => {
            throw error
          }),
      )
    }, [Shown])
    return Shown ? createElement(Shown, props) : null
  }
  return { Screen, load: fetch }
}
