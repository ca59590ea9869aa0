import { TextField, useBeforeLeaving } from '#core/ui/index.ts'
import type { EditorProps } from './setting-editor.tsx'
import { useWorkingValue } from './use-working-value.ts'

export function TextEditor({ setting, label, value, onChange }: EditorProps<string>) {
  const [working, setWorking] = useWorkingValue(value)
  const store = () => working !== value && onChange(working)
  useBeforeLeaving(working !== value, store)
  return (
    <TextField
      className="text-editor"
      label={label}
      placeholder={setting.placeholder}
      value={working}
      onChange={setWorking}
      onBlur={store}
      onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && store()}
    />
  )
}
