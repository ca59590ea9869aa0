import { useState } from 'react'

/** What is being typed or dragged; a new stored value takes its place. */
export function useWorkingValue<Value>(stored: Value): [Value, (value: Value) => void] {
  const [state, setState] = useState({ stored, working: stored })
  const current = state.stored === stored ? state : { stored, working: stored }
  if (current !== state) setState(current)
  return [current.working, (working) => setState({ stored, working })]
}
