import { useEffect, useReducer } from 'react'
import { findAppBridge } from '../runtime/index.ts'

/** How often the vault has come back since the component was mounted: what could not be read may be there again. */
export function useVaultReturns(): number {
  const [returns, countReturn] = useReducer((count: number) => count + 1, 0)
  useEffect(() => findAppBridge()?.onVaultReturned?.(countReturn), [])
  return returns
}
