import { useEffect, useState } from 'react'
import { findAppBridge } from '../runtime/bridge.ts'

/** How many files lie in these folders that Yorv shows nowhere. */
export async function countUnlistedFiles(folders: string[]): Promise<number> {
  if (!folders.length) return 0
  try {
    return (await findAppBridge()?.countUnlistedFiles?.(folders)) ?? 0
  } catch (error) {
    console.warn('[notes] files that are not shown could not be counted:', error)
    return 0
  }
}

/** Says that a vault holds more than its lists; null if it doesn't, and undefined as long as nobody knows. */
export function useUnlistedFiles(vault: string | null): string | null | undefined {
  const [count, setCount] = useState<number>()
  useEffect(() => {
    let isCurrent = true
    if (vault) void countUnlistedFiles([vault]).then((counted) => isCurrent && setCount(counted))
    return () => {
      isCurrent = false
      setCount(undefined)
    }
  }, [vault])
  if (!count) return count === 0 ? null : undefined
  return count === 1
    ? "1 other file stays in the folder and isn't shown"
    : `${count.toLocaleString()} other files stay in the folder and aren't shown`
}
