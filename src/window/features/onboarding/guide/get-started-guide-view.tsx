import { Check, ChevronRight, FolderOpen, FolderSearch, PenLine, Search, SlidersHorizontal } from 'lucide-react'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { lazyComponent } from '#core/registry/lazy-component.ts'
import { onboardingExperiment } from '#core/telemetry/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { showInFolder } from '#core/notes/index.ts'
import { vaultController } from '#core/vault/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { Button, Icon, type IconShape } from '#core/ui/index.ts'
import { getStartedGuide, type GuideKind } from './get-started-guide.ts'
import { MARKDOWN_SHOWCASE_NOTE } from './markdown-showcase-note.ts'
import './guide.css'

const markdownSample = lazyComponent(() => import('#editor/screen/markdown-sample.tsx'))

interface GuideStep {
  id: string
  icon: IconShape
  title: string
  text: string
  run(): void
}

export const GUIDE_STEPS: readonly GuideStep[] = [
  {
    id: 'save_note',
    icon: PenLine,
    title: 'Write your first note',
    text: 'An idea, a plan, or something you want to remember. Notes save automatically as you write.',
    run: () => sendWindowEvent('yorv:new-note'),
  },
  {
    id: 'find_note',
    icon: Search,
    title: 'Find it again',
    text: 'Search for something you wrote, then open the result. Your notes are always a search away.',
    run: () => sendWindowEvent('yorv:open-search'),
  },
  {
    id: 'settings',
    icon: SlidersHorizontal,
    title: 'Make it feel like you',
    text: 'Explore Settings. Try a different theme, font, or editor appearance.',
    run: () => uiController.requestSettings('appearance'),
  },
]

/** Joins the steps into one text, so that only a new step counts as a change. */
const doneSteps = () => onboardingExperiment.read()?.steps.join(' ') ?? ''

function Steps() {
  const done = useSyncExternalStore(onboardingExperiment.subscribe, doneSteps).split(' ')
  return (
    <ol>
      {GUIDE_STEPS.map(({ id, icon, title, text, run }) => {
        const isDone = done.includes(id)
        return (
          <li key={id}>
            <button
              type="button"
              className={isDone ? 'done' : ''}
              onClick={() => {
                onboardingExperiment.guide(id)
                run()
              }}
            >
              <span className="mark" role="img" aria-label={isDone ? 'Completed' : 'Not yet completed'}>
                <Icon of={isDone ? Check : icon} />
              </span>
              <span>
                <b>{title}</b>
                <span>{text}</span>
              </span>
              <Icon of={ChevronRight} turns />
            </button>
          </li>
        )
      })}
    </ol>
  )
}

/** Shows where the notes are, and how to open a folder that the user already has. */
function NotesPlace() {
  const path = appStore((state) => state.vaultPath)
  return (
    path && (
      <section>
        <h2>Your notes are your files</h2>
        <p>
          They are Markdown files in <b>{path}</b>, which any editor can open. If you have a folder of notes already,
          write on there.
        </p>
        <Button icon={FolderSearch} onClick={() => void showInFolder(path)}>
          Show my notes
        </Button>
        <Button icon={FolderOpen} onClick={() => void vaultController.openNewVault()}>
          Open a folder of notes…
        </Button>
      </section>
    )
  )
}

const FirstSteps = () => (
  <section className="onboarding-guide" dir="ltr" lang="en" aria-label="Get started">
    <div>
      <small className="caption">YOUR SPACE TO THINK</small>
      <h1>Start with a thought.</h1>
      <p>You already have everything you need to write. These three small steps will help you feel at home.</p>
      <Steps />
      <NotesPlace />
      <Button onClick={() => getStartedGuide.open('markdown-showcase')}>See what Markdown can do</Button>
      <footer>
        This guide is optional. Close its tab anytime. Find it again in the command palette under “Help: Get started”.
      </footer>
    </div>
  </section>
)

function Showcase() {
  const [isRaw, setRaw] = useState(false)
  return (
    <section className="guide-showcase" aria-label="Markdown showcase">
      <header>
        <small className="caption">MARKDOWN SHOWCASE</small>
        <Button kind="plain" onClick={() => setRaw(!isRaw)}>
          {isRaw ? 'Show preview' : 'Show syntax'}
        </Button>
      </header>
      <markdownSample.View text={MARKDOWN_SHOWCASE_NOTE} label="Markdown showcase" isRaw={isRaw} />
    </section>
  )
}

/** What the guide's two tabs show. */
export default function GetStartedGuideView({ kind }: { kind: GuideKind }) {
  useEffect(() => onboardingExperiment.guide(kind === 'get-started' ? 'viewed' : 'showcase'), [kind])
  return kind === 'get-started' ? <FirstSteps /> : <Showcase />
}
