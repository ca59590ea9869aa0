import { useState } from 'react'

/** Runs one thing at a time, and keeps what went wrong to be shown. */
export function useGuarded(otherwise: string) {
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  async function run(work: () => Promise<string | null>) {
    if (isBusy) return
    setBusy(true)
    setProblem(null)
    try {
      setProblem(await work())
    } catch (error) {
      console.error('[Onboarding] A step failed:', error)
      setProblem(otherwise)
    }
    setBusy(false)
  }
  return { isBusy, problem, run }
}
