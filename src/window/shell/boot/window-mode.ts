/** The small windows, with their names for screen readers and lists of windows. */
export const CAPTURE_TITLES = {
  'quick-capture': 'Quick Capture',
  'scratchpad-jot': 'Jot',
  'task-quick-capture': 'Task Capture',
} as const

type CaptureMode = keyof typeof CAPTURE_TITLES
export type WindowMode = CaptureMode | 'main'

function windowModeOf(address: string): WindowMode {
  const mode = new URL(address).searchParams.get('mode')
  return mode !== null && Object.hasOwn(CAPTURE_TITLES, mode) ? (mode as CaptureMode) : 'main'
}

/** Every window loads the same page; this says which of them it is. */
export const WINDOW_MODE = windowModeOf(location.href)
