export { cycleTaskCheckbox } from './cycle-task-checkbox.ts'
export { continueListOnEnter, exitEmptyQuoteLine, softBreakInListItem } from './enter-commands.ts'
export {
  indentListItem,
  outdentListItem,
  shiftLines,
  shiftSelectedLines,
  shiftListItems,
  smartHome,
} from './indent-commands.ts'
export { listKeymap } from './list-keymap.ts'
export { decorateListLine } from './list-line.ts'
export { parseListMarker, type ListMarker } from './list-marker.ts'
