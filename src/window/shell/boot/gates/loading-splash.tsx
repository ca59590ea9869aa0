import { useEffect, useState } from 'react'
import { LogoSplash } from '#core/ui/first-run/index.ts'

export const LOADING_MESSAGES = [
  'Warming up your second brain...',
  'Connecting the dots...',
  'Gathering your thoughts...',
  'Dusting off the neurons...',
  'Reticulating synapses...',
  'Waking up your vault...',
  'Brewing some knowledge...',
  'Indexing brilliance...',
]

export function LoadingSplash() {
  const [at, setAt] = useState(() => Math.floor(Math.random() * LOADING_MESSAGES.length))
  useEffect(() => {
    const timer = setInterval(() => setAt((shown) => (shown + 1) % LOADING_MESSAGES.length), 2400)
    return () => clearInterval(timer)
  }, [])
  return (
    <div className="boot-splash" data-drag-region>
      <LogoSplash subtitle={LOADING_MESSAGES[at]} />
    </div>
  )
}
