import { X } from 'lucide-react'
import { Fragment, useEffect, useState } from 'react'
import { Badge, IconButton } from '#core/ui/index.ts'
import styles from './panels.module.css'

const SEEN = 'graph-hints-shown'
const SHOWN_MS = 6000
const HINTS = [
  ['Drag', 'pan'],
  ['Scroll', 'zoom'],
  ['Click', 'select'],
  ['Dbl-click', 'open'],
  ['Space', 'fit'],
]

/** How to move in the graph, once in a session. */
export function GraphHints() {
  const [isShown, setShown] = useState(() => !sessionStorage.getItem(SEEN))
  useEffect(() => {
    sessionStorage.setItem(SEEN, '1')
    const timer = setTimeout(setShown, SHOWN_MS, false)
    return () => clearTimeout(timer)
  }, [])
  if (!isShown) return null
  return (
    <div className={`pill ${styles.hints}`} dir="ltr">
      {HINTS.map(([key, effect], at) => (
        <Fragment key={key}>
          {at > 0 && '·'}
          <span>
            <Badge>{key}</Badge> {effect}
          </span>
        </Fragment>
      ))}
      <IconButton icon={X} label="Dismiss" small onClick={() => setShown(false)} />
    </div>
  )
}
