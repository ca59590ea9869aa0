import { Slider, useBeforeLeaving } from '#core/ui/index.ts'
import type { EditorProps } from './setting-editor.tsx'
import { useWorkingValue } from './use-working-value.ts'

/** A slider for the feel of it and a field for the exact number. Dragging stores once, when it ends. */
export function NumberEditor({ setting: { min, max, step }, label, value, onChange }: EditorProps<number>) {
  const [working, setWorking] = useWorkingValue(value)
  const store = () => working !== value && onChange(working)
  useBeforeLeaving(working !== value, store)
  return (
    <div className="number-editor">
      {min !== undefined && max !== undefined && (
        <Slider label={label} value={working} min={min} max={max} step={step} onChange={setWorking} onDone={store} />
      )}
      <span className="field">
        <input
          type="number"
          aria-label={label}
          value={working}
          min={min}
          max={max}
          step={step}
          onChange={(event) => setWorking(Number(event.target.value))}
          onBlur={store}
          onKeyDown={(event) => event.key === 'Enter' && store()}
        />
      </span>
    </div>
  )
}
