import { createElement, lazy, useState, type ComponentType, type ReactNode } from 'react'

/**
 * As `lazy`, but what was fetched before is drawn at once. React lets every fallback stand for a while, even when
 * nothing has to be waited for.
 */
export function fetched<Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>) {
  let ready: ComponentType<Props> | undefined
  async function fetch() {
    const module = await load()
    ready = module.default
    return module
  }
  const Later: ComponentType<Props> = lazy(fetch)
  function Screen(props: Props): ReactNode {
    // The same for as long as it is shown, so that it keeps its state.
    const [Shown] = useState<ComponentType<Props>>(() => ready ?? Later)
    return createElement(Shown, props)
  }
  return { Screen, load: fetch }
}
