import { createContext, useState, type ReactNode } from 'react'
import { getRuntime, type RuntimeContext } from '#core/context/index.ts'

/** What a screen needs of the world outside the window. */
export const WindowRuntime = createContext<RuntimeContext | null>(null)

export function RuntimeContextProvider({ children }: { children: ReactNode }) {
  const [runtime] = useState(getRuntime)
  return <WindowRuntime value={runtime}>{children}</WindowRuntime>
}
