import { ChevronDown, Pause, Play, RotateCcw } from 'lucide-react'
import { Icon, IconButton, Segments, showMenu } from '#core/ui/index.ts'
import { FloatingTool } from './floating-tool.tsx'
import {
  formatTimerClock,
  POMODORO_DURATION_CHOICES,
  POMODORO_MODE_LABELS,
  type PomodoroMode,
  type PomodoroState,
} from './pomodoro.ts'

/** A circle that fills as the time passes. */
function Ring({ size, stroke, state }: { size: number; stroke: number; state: PomodoroState }) {
  const radius = (size - stroke) / 2
  const part = 1 - state.timeLeft / state.durations[state.mode]
  const circle = { cx: size / 2, cy: size / 2, r: radius, fill: 'none', strokeWidth: stroke }
  return (
    <svg className="toolbox-ring" width={size} height={size} aria-hidden>
      <circle {...circle} />
      <circle
        {...circle}
        pathLength={1}
        strokeDasharray="1"
        strokeDashoffset={1 - Math.max(0, Math.min(1, part))}
        strokeLinecap={part > 0 ? 'round' : 'butt'}
      />
    </svg>
  )
}

const MODES = (Object.keys(POMODORO_MODE_LABELS) as PomodoroMode[]).map((value) => ({
  value,
  label: POMODORO_MODE_LABELS[value],
}))

interface PomodoroPanelProps {
  state: PomodoroState
  label: string | null
  onToggle(): void
  onReset(): void
  onMode(mode: PomodoroMode): void
  onDuration(mode: PomodoroMode, minutes: number): void
  onClose(): void
}

export function PomodoroPanel({ state, label, onToggle, onReset, onMode, onDuration, onClose }: PomodoroPanelProps) {
  const { mode, timeLeft, isRunning, sessions, durations } = state
  const minutes = Math.round(durations[mode] / 60)
  const chooseLength = (button: HTMLElement) =>
    void showMenu(
      POMODORO_DURATION_CHOICES[mode].map((choice) => ({
        label: `${choice}m`,
        checked: choice === minutes,
        run: () => onDuration(mode, choice),
      })),
      button,
    )
  return (
    <FloatingTool title="Pomodoro" closeLabel="Close Pomodoro" onClose={onClose}>
      <div className={`toolbox-pomodoro ${mode}`}>
        {label && (
          <p className="cut" title={label}>
            Focusing on {label}
          </p>
        )}
        <Segments label="Time for" value={mode} choices={MODES} onChange={onMode} />
        <button
          type="button"
          className="length"
          aria-haspopup="menu"
          onClick={(event) => chooseLength(event.currentTarget)}
        >
          {minutes} min
          <Icon of={ChevronDown} small />
        </button>
        <div className="dial">
          <Ring size={140} stroke={6} state={state} />
          <b className="number" role="timer">
            {formatTimerClock(timeLeft)}
          </b>
          <small>{POMODORO_MODE_LABELS[mode]}</small>
        </div>
        <footer>
          <IconButton icon={RotateCcw} label="Reset" onClick={onReset} />
          <IconButton
            icon={isRunning ? Pause : Play}
            className="start"
            label={isRunning ? 'Pause' : 'Start'}
            onClick={onToggle}
          />
          <span className="number" title="Sessions completed">
            {sessions > 0 && `${sessions}x`}
          </span>
        </footer>
      </div>
    </FloatingTool>
  )
}

/** The small timer that stays visible while its window is closed. */
export const PomodoroLauncher = ({ state, onClick }: { state: PomodoroState; onClick(): void }) => (
  <button
    type="button"
    className={`pomodoro-launcher ${state.mode}`}
    aria-label="Open Pomodoro Timer"
    data-tip="Open Pomodoro Timer"
    onClick={onClick}
  >
    <Ring size={18} stroke={2.5} state={state} />
    <span className="number">{formatTimerClock(state.timeLeft)}</span>
  </button>
)
