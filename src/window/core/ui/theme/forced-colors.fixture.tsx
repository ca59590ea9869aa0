import { useState } from 'react'
import { Checkbox, Segments, Slider, Switch } from '../parts/choices.tsx'
import { Row } from '../parts/row.tsx'

const ignore = () => {}
const choices = [{ value: 'on', label: 'On' }]

/** What the user can choose, all on or all off. */
export default function ChosenOrNot() {
  const [isOn, setOn] = useState(false)
  return (
    <main>
      <button type="button" onClick={() => setOn(!isOn)}>
        Change
      </button>
      <Switch label="Switch" checked={isOn} onChange={ignore} />
      <Checkbox label="Checkbox" checked={isOn} onChange={ignore} />
      <Slider label="Slider" min={0} max={9} value={isOn ? 9 : 0} onChange={ignore} />
      <Segments label="Segments" value={isOn ? 'on' : 'off'} choices={choices} onChange={ignore} />
      <div role="listbox" aria-label="Rows">
        <Row role="option" aria-selected={isOn}>
          Plan
        </Row>
      </div>
    </main>
  )
}
