import { createElement, useLayoutEffect, useState, type ComponentType, type ReactNode } from 'react'

/** As a dynamic import gives it: `() => import('./diary.tsx')`. */
export type LoadComponent<Props extends object = object> = () => Promise<{ default: ComponentType<Props> }>

/**
 * Use it in place of React's `lazy`, which shows every fallback for a while, even when there is nothing to wait for:
 * this one renders the component as soon as it is loaded. The returned `load` loads it before it is needed.
 */
export function lazyComponent<Props extends object>(load: LoadComponent<Props>, fallback: ReactNode = null) {
  let loaded: ComponentType<Props> | undefined
  async function loadOnce() {
    const module = await load()
    loaded = module.default
    return module
  }
  function View(props: Props): ReactNode {
    const [Shown, setShown] = useState(() => loaded)
    useLayoutEffect(() => {
      if (Shown) return
      loadOnce().then(
        () => setShown(() => loaded),
        // Thrown while rendering, it reaches the error boundary.
        (error: unknown) =>
          setShown(() => {
            throw error
          }),
      )
    }, [Shown])
    return Shown ? createElement(Shown, props) : fallback
  }
  return { View, load: loadOnce }
}
