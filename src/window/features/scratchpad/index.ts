export { Scratchpad, type ScratchpadProps } from './scratchpad.tsx'
