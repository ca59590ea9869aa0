import { useEffect, useEffectEvent, useMemo, useRef, useState, type DependencyList } from 'react'

interface DebouncedAsyncOptions {
  /** The pause after the last change, in milliseconds. */
  delay: number
  /** Runs nothing and clears the data. */
  skip?: boolean
  onError?(error: unknown): void
}

/** Runs the producer after a pause in the changes. The answer to an earlier state is never shown. */
export function useDebouncedAsync<Data>(
  producer: () => Promise<Data>,
  dependencies: DependencyList,
  { delay, skip = false, onError }: DebouncedAsyncOptions,
): { data?: Data; loading: boolean } {
  // The producer itself starts nothing.
  // eslint-disable-next-line react/exhaustive-deps, react/use-memo
  const question = useMemo(() => ({}), [skip, delay, ...dependencies])
  const [answer, setAnswer] = useState<{ data?: Data; to?: object }>({})
  if (skip && answer.data !== undefined) setAnswer({})
  const running = useRef<Promise<unknown>>(null)
  const produce = useEffectEvent(producer)
  const fail = useEffectEvent(onError ?? ((error: unknown) => console.error('[useDebouncedAsync]', error)))

  useEffect(() => {
    if (skip) return
    let isWanted = true
    const timer = setTimeout(async () => {
      // Only one search runs at a time. Otherwise the last words would wait for the searches of all earlier ones.
      await running.current?.catch(() => {})
      if (!isWanted) return
      try {
        const data = await (running.current = produce())
        if (isWanted) setAnswer({ data, to: question })
      } catch (error) {
        if (!isWanted) return
        setAnswer(({ data }) => ({ data, to: question }))
        fail(error)
      }
    }, delay)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [question, skip, delay])
  return { data: skip ? undefined : answer.data, loading: !skip && answer.to !== question }
}
