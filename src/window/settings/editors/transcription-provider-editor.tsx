import { useEffect, useEffectEvent, useState } from 'react'
import { findAppBridge } from '#core/runtime/index.ts'
import { SelectEditor } from './select-editor.tsx'
import type { EditorProps } from './setting-editor.tsx'

/** Speech is turned into text on this computer only where the program for it was installed. */
export function TranscriptionProviderEditor(props: EditorProps<string>) {
  const { setting, value, onChange } = props
  const [isProgramPresent, setProgramPresent] = useState(true)
  const settleOnNone = useEffectEvent(() => value === 'whisperLocal' && onChange('none'))
  useEffect(() => {
    let shown = true
    findAppBridge()
      ?.whisperModelStatus?.()
      .then((status) => {
        if (!shown || !status.success) return
        setProgramPresent(status.binaryPresent)
        if (!status.binaryPresent) settleOnNone()
      })
      .catch(() => {})
    return () => void (shown = false)
  }, [value])
  if (isProgramPresent) return <SelectEditor {...props} />
  const options = setting.options?.filter((option) => option.value !== 'whisperLocal')
  return <SelectEditor {...props} setting={{ ...setting, options }} value={value === 'whisperLocal' ? 'none' : value} />
}
