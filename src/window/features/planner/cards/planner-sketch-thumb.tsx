import { useEffect, useState, type ReactNode } from 'react'
import { mtimeKey, sketchThumbnail } from '#core/drawings/index.ts'
import './planner-sketch-thumb.css'

interface PlannerSketchThumbProps {
  file: { path: string; modified?: Date | string | null }
  /** Shown as long as there is no picture. */
  fallback: ReactNode
}

/** A small picture of a drawing that is attached to a block. */
export function PlannerSketchThumb({ file: { path, modified }, fallback }: PlannerSketchThumbProps) {
  const key = mtimeKey(modified)
  const [drawn, setDrawn] = useState<{ path: string; key?: string; svg: string } | null>(null)
  useEffect(() => {
    let isShown = true
    sketchThumbnail(path, key).then(
      (drawing) => isShown && drawing.kind === 'svg' && setDrawn({ path, key, svg: drawing.svg }),
      (error) => console.warn('[Planner] Could not render a sketch thumbnail:', error),
    )
    return () => {
      isShown = false
    }
  }, [path, key])
  if (drawn?.path !== path || drawn.key !== key) return fallback
  return <span className="planner-sketch-thumb" aria-hidden dangerouslySetInnerHTML={{ __html: drawn.svg }} />
}
