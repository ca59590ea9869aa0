import { fileProgress } from '#core/notes/index.ts'
import { Spinner } from '#core/ui/index.ts'

/** How many of the selected files have been moved. The dialog for protecting a folder shows its own progress. */
export function FileProgressPill() {
  const current = fileProgress((state) => state.current)
  if (current?.work !== 'move') return null
  return (
    <div className="pill" role="status">
      <Spinner />
      <span className="number">{`Moving files... ${current.done}/${current.total}`}</span>
    </div>
  )
}
