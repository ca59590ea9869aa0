import { lazy, Suspense, type ComponentType } from 'react'
import { isNativeMobile } from '#core/platform/index.ts'
import { fetched } from '#core/registry/fetched.ts'
import { FeatureScreen } from '#core/registry/screens.ts'
import { useBackHandler } from '#core/ui/index.ts'
import { MobileSettingsScreen, SettingsModal } from '#settings/index.ts'
import { ProtectedItemLayer } from '../protected-items/protected-item-layer.tsx'
import { AnnouncementLayer } from './announcements/announcement-layer.tsx'
import { ExcalidrawModal } from './excalidraw-modal.tsx'
import { LinkHintsOverlay } from './link-hints/link-hints-overlay.tsx'
import { closeScreen, openScreens, type OpenScreens } from './open-screens.ts'
import { PresentationMode } from './presentation-mode.tsx'
import { saveMoodToDailyNote } from './save-mood.ts'
import { VoiceTranscriptionBadge } from './voice-transcription-badge.tsx'
import { closeWhatsNew } from './whats-new/whats-new.ts'

const { Screen: CommandPalette, load: loadPalette } = fetched(async () => ({
  default: (await import('../palette/command-palette.tsx')).CommandPalette,
}))
/** Called once the window has nothing else to do, so that the palette opens at its keys' first press. */
export const prepareLayers = (): void => void loadPalette()

const FeedbackModal = lazy(async () => ({ default: (await import('./feedback/feedback-modal.tsx')).FeedbackModal }))
const WhatsNewModal = lazy(async () => ({ default: (await import('./whats-new/whats-new-modal.tsx')).WhatsNewModal }))

/** What a screen was opened with, or nothing. The phone's back button closes it. */
function useOpen<Name extends keyof OpenScreens>(name: Name, close = () => closeScreen(name)) {
  const given = openScreens((state) => state[name])
  useBackHandler(given !== undefined, close)
  return given
}

function Search() {
  return useOpen('search') && <FeatureScreen name="search" given={{ onClose: () => closeScreen('search') }} />
}

function QuickCapture() {
  const capture = useOpen('quick-capture')
  return (
    capture && (
      <FeatureScreen name="quick-capture" given={{ ...capture, onClose: () => closeScreen('quick-capture') }} />
    )
  )
}

function TaskCapture() {
  const capture = useOpen('task-capture')
  return (
    capture && <FeatureScreen name="task-capture" given={{ ...capture, onClose: () => closeScreen('task-capture') }} />
  )
}

function MoodPicker() {
  const given = { onClose: () => closeScreen('mood-picker'), onSave: saveMoodToDailyNote }
  return useOpen('mood-picker') && <FeatureScreen name="mood-picker" given={given} />
}

function Templates() {
  return useOpen('templates') && <FeatureScreen name="templates" given={{ onClose: () => closeScreen('templates') }} />
}

function InsertTemplate() {
  return (
    useOpen('insert-template') && (
      <FeatureScreen name="insert-template" given={{ onClose: () => closeScreen('insert-template') }} />
    )
  )
}

const TemplatePrompts = () => <FeatureScreen name="template-prompts" given={{}} />

function WhatsNew() {
  return useOpen('whats-new', closeWhatsNew) && <WhatsNewModal onClose={closeWhatsNew} />
}

function Drawing() {
  const drawing = useOpen('drawing')
  return <ExcalidrawModal filePath={drawing?.filePath ?? null} onClose={() => closeScreen('drawing')} />
}

function Presentation() {
  const { content = null, source = 'unknown' } = openScreens((state) => state.presentation) ?? {}
  return <PresentationMode content={content} source={source} onClose={() => closeScreen('presentation')} />
}

function Feedback() {
  return useOpen('feedback') && <FeedbackModal onClose={() => closeScreen('feedback')} />
}

function Settings() {
  const settings = openScreens((state) => state.settings)
  const Screen = isNativeMobile() ? MobileSettingsScreen : SettingsModal
  return settings && <Screen initialCategory={settings.category} onClose={() => closeScreen('settings')} />
}

function Palette() {
  return useOpen('command-palette') && <CommandPalette onClose={() => closeScreen('command-palette')} />
}

/** What lies over the workspace, lowest first. */
const LAYERS: readonly ComponentType[] = [
  VoiceTranscriptionBadge,
  LinkHintsOverlay,
  Search,
  QuickCapture,
  TaskCapture,
  WhatsNew,
  AnnouncementLayer,
  Drawing,
  Presentation,
  Feedback,
  MoodPicker,
  Settings,
  Templates,
  TemplatePrompts,
  InsertTemplate,
  Palette,
  ProtectedItemLayer,
]

export const Layers = () =>
  LAYERS.map((Layer, index) => (
    // Each is fetched on its own, so that none hides while another one loads.
    <Suspense key={index}>
      <Layer />
    </Suspense>
  ))
