import { Calculator as CalculatorIcon, Radio, Timer as TimerIcon, X } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react'
import { onWindowEvent } from '#core/registry/window-events.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { IconButton, Row, Spinner, useEscape } from '#core/ui/index.ts'
import { Calculator } from './calculator.tsx'
import { playPomodoroChime } from './chime.ts'
import { PomodoroLauncher, PomodoroPanel } from './pomodoro-panel.tsx'
import { newTimer, resetTimer, setDuration, startWork, switchMode, tick, toggleRunning } from './pomodoro.ts'
import { useRadio } from './use-radio.ts'
import './toolbox.css'

type ToolboxTool = 'pomodoro' | 'calculator' | 'lofi'

function useTimer() {
  const [timer, setTimer] = useState(newTimer)
  const { isRunning, mode, sessions, durations, rings } = timer
  useEffect(() => {
    if (!isRunning) return
    const start = Date.now()
    let counted = 0
    const interval = setInterval(() => {
      // The browser wakes a hidden window less often, so the passed time is measured.
      const passed = Math.max(1, Math.round((Date.now() - start) / 1000) - counted)
      counted += passed
      setTimer((state) => tick(state, passed))
    }, 1000)
    return () => clearInterval(interval)
  }, [isRunning, mode, sessions, durations])
  useEffect(() => {
    if (rings) playPomodoroChime()
  }, [rings])
  return [timer, setTimer] as const
}

const RADIO_LABELS = { idle: 'Play lofi radio', connecting: 'Cancel radio connection', playing: 'Stop lofi radio' }

const Equaliser = () => (
  <i className="toolbox-equaliser" aria-hidden>
    <i />
    <i />
    <i />
    <i />
  </i>
)

interface ToolboxPanelProps {
  radio: ReturnType<typeof useRadio>
  onChoose(tool: ToolboxTool): void
  onClose(): void
}

function ToolboxPanel({ radio, onChoose, onClose }: ToolboxPanelProps) {
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => panel.current?.querySelector('button')?.focus(), [])
  return (
    <div className="toolbox-panel" role="dialog" aria-label="Toolbox" ref={panel}>
      <header>
        <b>Toolbox</b>
        <IconButton small icon={X} label="Close toolbox" onClick={onClose} />
      </header>
      <Row icon={TimerIcon} note="Make time to focus" onClick={() => onChoose('pomodoro')}>
        Pomodoro timer
      </Row>
      <Row icon={CalculatorIcon} note="Work something out" onClick={() => onChoose('calculator')}>
        Calculator
      </Row>
      {radio.station && (
        <div className="radio">
          <Row icon={Radio} note={radio.station.name} onClick={() => onChoose('lofi')}>
            {RADIO_LABELS[radio.state]}
          </Row>
          {radio.state === 'connecting' && <Spinner />}
          {radio.state === 'playing' && <Equaliser />}
        </div>
      )}
    </div>
  )
}

interface ToolboxProps {
  open: boolean
  onClose(): void
  /** A click on this element doesn't close the panel. */
  anchor: RefObject<HTMLElement | null>
}

/** Timer, calculator and radio. They end when the floating menu is removed. */
export function Toolbox({ open, onClose, anchor }: ToolboxProps) {
  const [active, setActive] = useState<'pomodoro' | 'calculator' | null>(null)
  const [timer, setTimer] = useTimer()
  const radio = useRadio()

  useEffect(
    () =>
      onWindowEvent('yorv:start-pomodoro', (detail) => {
        setTimer((state) => startWork(state, detail?.label ?? null))
        setActive('pomodoro')
      }),
    [setTimer],
  )
  const close = useEffectEvent(onClose)
  useEscape(anchor, open, onClose)
  useEffect(() => {
    if (!open) return
    const stop = new AbortController()
    const leave = (event: MouseEvent) => {
      const target = event.target as Element
      if (anchor.current?.contains(target) || target.closest('[data-toolbox-panel], .menu')) return
      close()
      setActive((tool) => (tool === 'calculator' ? null : tool))
    }
    addEventListener('mousedown', leave, { signal: stop.signal, capture: true })
    return () => stop.abort()
  }, [open, anchor])

  function choose(tool: ToolboxTool) {
    trackEvent('toolbox_action', { tool, source: 'floating_menu' })
    if (tool === 'lofi') return radio.toggle()
    onClose()
    setActive(active === tool ? null : tool)
  }
  const closeTool = () => setActive(null)
  return (
    <>
      {open && <ToolboxPanel radio={radio} onChoose={choose} onClose={onClose} />}
      {!open && timer.isStarted && active !== 'pomodoro' && (
        <PomodoroLauncher state={timer} onClick={() => setActive('pomodoro')} />
      )}
      {active === 'pomodoro' && (
        <PomodoroPanel
          state={timer}
          label={timer.label}
          onToggle={() => setTimer(toggleRunning)}
          onReset={() => setTimer(resetTimer)}
          onMode={(mode) => setTimer((state) => switchMode(state, mode))}
          onDuration={(mode, minutes) => setTimer((state) => setDuration(state, mode, minutes))}
          onClose={closeTool}
        />
      )}
      {active === 'calculator' && <Calculator onClose={closeTool} />}
    </>
  )
}
