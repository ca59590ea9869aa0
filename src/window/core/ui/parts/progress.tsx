import './progress.css'

export const Spinner = () => <i className="spinner" aria-hidden />

/** `part` is between 0 and 1; undefined for an indeterminate bar. */
export const Progress = ({ label, part }: { label: string; part?: number }) => (
  <div
    className={`progress ${part === undefined ? 'unknown' : ''}`}
    role="progressbar"
    aria-label={label}
    aria-valuenow={part === undefined ? undefined : Math.round(part * 100)}
  >
    <i style={part === undefined ? undefined : { width: `${part * 100}%` }} />
  </div>
)

export const Skeleton = ({ width = '100%' }: { width?: string }) => <div className="skeleton" style={{ width }} />
