export type PomodoroMode = 'work' | 'shortBreak' | 'longBreak'

export interface PomodoroState {
  mode: PomodoroMode
  /** Whole seconds. */
  timeLeft: number
  isRunning: boolean
  /** Completed times of work. */
  sessions: number
  /** In seconds. */
  durations: Readonly<Record<PomodoroMode, number>>
}

export interface Timer extends PomodoroState {
  /** The user has started the timer, so it stays visible when its window is closed. */
  isStarted: boolean
  /** The name of the planner's block that started the timer, if one did. */
  label: string | null
  /** Counts how often the time has run out. */
  rings: number
}

const POMODORO_DEFAULTS = { work: 25 * 60, shortBreak: 5 * 60, longBreak: 15 * 60 } as const
export const POMODORO_DURATION_CHOICES = {
  work: [15, 25, 30, 45, 60],
  shortBreak: [3, 5, 10],
  longBreak: [10, 15, 20, 30],
} as const
export const POMODORO_MODE_LABELS = { work: 'Focus', shortBreak: 'Short Break', longBreak: 'Long Break' } as const

const SESSIONS_UNTIL_LONG_BREAK = 4

export const newTimer = (): Timer => ({
  mode: 'work',
  timeLeft: POMODORO_DEFAULTS.work,
  isRunning: false,
  sessions: 0,
  durations: POMODORO_DEFAULTS,
  isStarted: false,
  label: null,
  rings: 0,
})

/** Advances the timer. The browser wakes a hidden window less often, so more than one second may have passed. */
export function tick(timer: Timer, seconds = 1): Timer {
  if (!timer.isRunning) return timer
  if (timer.timeLeft > seconds) return { ...timer, timeLeft: timer.timeLeft - seconds }
  const sessions = timer.sessions + (timer.mode === 'work' ? 1 : 0)
  const pause = sessions % SESSIONS_UNTIL_LONG_BREAK === 0 ? 'longBreak' : 'shortBreak'
  const mode = timer.mode === 'work' ? pause : 'work'
  return { ...timer, mode, sessions, timeLeft: timer.durations[mode], isRunning: false, rings: timer.rings + 1 }
}

export const toggleRunning = (timer: Timer): Timer => ({ ...timer, isRunning: !timer.isRunning, isStarted: true })

export const switchMode = (timer: Timer, mode: PomodoroMode): Timer => ({
  ...timer,
  mode,
  timeLeft: timer.durations[mode],
  isRunning: false,
  isStarted: false,
})

export const resetTimer = (timer: Timer): Timer => switchMode(timer, timer.mode)

/** A timer that is running keeps its duration. */
export function setDuration(timer: Timer, mode: PomodoroMode, minutes: number): Timer {
  const durations = { ...timer.durations, [mode]: minutes * 60 }
  return { ...timer, durations, timeLeft: mode === timer.mode && !timer.isRunning ? minutes * 60 : timer.timeLeft }
}

export const startWork = (timer: Timer, label: string | null): Timer => ({
  ...switchMode(timer, 'work'),
  isRunning: true,
  isStarted: true,
  label,
})

const twoDigits = (value: number) => String(value).padStart(2, '0')

export const formatTimerClock = (seconds: number): string =>
  `${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}`
