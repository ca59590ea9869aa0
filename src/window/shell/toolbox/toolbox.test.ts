import { expect, test } from 'vitest'
import { EMPTY_CALCULATOR, pressCalculator } from './calculate.ts'
import {
  formatTimerClock,
  newTimer,
  resetTimer,
  setDuration,
  startWork,
  switchMode,
  tick,
  toggleRunning,
  type Timer,
} from './pomodoro.ts'

test.each([
  ['7 + 8 =', '15'],
  ['7 + 8 +', '15'],
  ['7 + * 8 =', '56'],
  ['1 / 0 =', '0'],
  ['. 1 + . 2 =', '0.30000000'],
  ['2 / 3 =', '0.66666667'],
  ['1 2 3 4 5 6 * 1 2 3 4 5 6 =', '15241383936'],
  ['1 2 3 4 5 6 7 * 1 2 3 4 5 6 7 =', '1.5241557e+12'],
  ['5 +/- Backspace', '0'],
  ['1 2 Backspace', '1'],
  ['1 2 + Backspace', '12'],
  ['3 + . . 5 =', '3.5'],
  ['5 0 % + 1 =', '1.5'],
])('%s gives %s', (keys, display) => {
  expect(keys.split(' ').reduce(pressCalculator, EMPTY_CALCULATOR).display).toBe(display)
})

const clock = ({ mode, timeLeft, isRunning }: Timer) => [mode, formatTimerClock(timeLeft), isRunning]
const finish = (timer: Timer) => tick(toggleRunning(timer), 3600)

test('every fourth break is a long one, and nothing starts by itself', () => {
  let timer = newTimer()
  const modes = Array.from({ length: 8 }, () => (timer = finish(timer)).mode)
  expect(modes).toEqual(['shortBreak', 'work', 'shortBreak', 'work', 'shortBreak', 'work', 'longBreak', 'work'])
  expect(clock(timer)).toEqual(['work', '25:00', false])
})

test('a running time keeps its length until it is reset', () => {
  const running = tick(startWork(newTimer(), 'Report'))
  const longer = setDuration(running, 'work', 45)
  expect(clock(longer)).toEqual(['work', '24:59', true])
  expect(clock(resetTimer(longer))).toEqual(['work', '45:00', false])
  expect(switchMode(longer, 'shortBreak')).toMatchObject({ timeLeft: 300, isRunning: false, isStarted: false })
  expect(clock(tick({ ...running, timeLeft: 1 }))).toEqual(['shortBreak', '05:00', false])
})
