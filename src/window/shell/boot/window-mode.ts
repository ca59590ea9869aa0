export type WindowMode = 'quick-capture' | 'scratchpad-jot' | 'task-quick-capture' | 'main'

const CAPTURE_MODES = ['quick-capture', 'scratchpad-jot', 'task-quick-capture'] as const

function windowModeOf(address: string): WindowMode {
  const mode = new URL(address).searchParams.get('mode')
  return CAPTURE_MODES.find((known) => known === mode) ?? 'main'
}

/** Every window loads the same page; this says which of them it is. */
export const WINDOW_MODE = windowModeOf(location.href)
