import { ArrowLeft, ArrowRight, Brain, FilePlus, SquareCheckBig, Mic, Search } from 'lucide-react'
import { hapticLight, hapticMedium } from '#core/platform/index.ts'
import { IconButton } from '#core/ui/index.ts'

interface MobileBottomBarProps {
  onBack(): void
  onForward?(): void
  onSearch(): void
  onNewNote(): void
  onNewTask(): void
  /** Missing if the program has no voice capture. */
  onVoiceCapture?(): void
  onAskBrain?(): void
  /** The button in the middle. */
  primaryAction?: 'note' | 'task'
  canGoBack?: boolean
  canGoForward?: boolean
  hidden?: boolean
}

const tapped = (run?: () => void) => () => {
  void hapticLight()
  run?.()
}

export function MobileBottomBar(props: MobileBottomBarProps) {
  const { primaryAction = 'note', canGoBack = true, canGoForward = false, hidden = false } = props
  const note = { icon: FilePlus, label: 'New note', run: props.onNewNote }
  const task = { icon: SquareCheckBig, label: 'New task', run: props.onNewTask }
  const [main, other] = primaryAction === 'note' ? [note, task] : [task, note]
  const pressMain = () => {
    void hapticMedium()
    main.run()
  }
  return (
    <nav className="phone-bottom-bar" inert={hidden}>
      <div className="pill">
        <IconButton
          icon={ArrowLeft}
          turns
          data-repeats
          label="Back"
          disabled={!canGoBack}
          onClick={tapped(props.onBack)}
        />
        <IconButton
          icon={ArrowRight}
          turns
          data-repeats
          label="Forward"
          disabled={!canGoForward}
          onClick={tapped(props.onForward)}
        />
        <IconButton icon={Search} label="Search" onClick={tapped(props.onSearch)} />
      </div>
      <IconButton className="primary" icon={main.icon} label={main.label} onClick={pressMain} />
      <div className="pill">
        <IconButton icon={other.icon} label={other.label} onClick={tapped(other.run)} />
        {props.onVoiceCapture && <IconButton icon={Mic} label="Voice capture" onClick={tapped(props.onVoiceCapture)} />}
        {props.onAskBrain && <IconButton icon={Brain} label="Ask Brain" onClick={tapped(props.onAskBrain)} />}
      </div>
    </nav>
  )
}
