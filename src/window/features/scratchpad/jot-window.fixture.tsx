import { captureShown, followCaptureShown } from '#core/registry/capture-shown.ts'
import ScratchpadJot from './scratchpad-jot.tsx'

followCaptureShown('scratchpad-jot')

export default function JotWindow() {
  return (
    <>
      <ScratchpadJot />
      <output>shown {captureShown(({ times }) => times)}</output>
    </>
  )
}
