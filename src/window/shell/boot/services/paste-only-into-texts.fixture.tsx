import { useEffect, useState } from 'react'
import { Tab, TabList } from '#core/ui/index.ts'
import { pasteOnlyIntoTexts } from './paste-only-into-texts.ts'

pasteOnlyIntoTexts()

/** What can be clicked with the middle button, and whether the browser was free to paste. */
export default function MiddleClicks() {
  const [log, setLog] = useState<string[]>([])
  useEffect(() => {
    const note = ({ defaultPrevented }: MouseEvent) =>
      setLog((before) => [...before, defaultPrevented ? 'kept out' : 'pasted'])
    addEventListener('mouseup', note)
    return () => removeEventListener('mouseup', note)
  }, [])
  return (
    <>
      <TabList label="Tabs">
        <Tab name="Plan" chosen onChoose={() => {}} onClose={() => setLog((before) => [...before, 'closed'])} />
      </TabList>
      <input aria-label="Field" />
      <div contentEditable suppressContentEditableWarning>
        <p>Words</p>
        <p onMouseDown={(event) => event.preventDefault()}>Followed</p>
        <a href="#x">Link</a>
        <span contentEditable={false}>Picture</span>
      </div>
      <output>{log.join(', ')}</output>
    </>
  )
}
