import { onboardingExperiment } from '#core/telemetry/index.ts'
import { featureService } from '#core/registry/feature-services.ts'
import { hasScreen } from '#core/registry/screens.ts'
import { hasView } from '../router/main-views.tsx'
import type { PaletteCommand } from './palette-commands.ts'

const hasNewItems = () => featureService('new-items') !== undefined
const hasSlides = () => featureService('slides') !== undefined

/** Commands whose feature may not be part of the program. */
const NEEDS: Record<string, () => boolean> = {
  'get-started': () => featureService('guide') !== undefined && onboardingExperiment.read() !== null,
  'quick-capture': () => hasScreen('quick-capture'),
  'new-task': () => hasScreen('task-capture'),
  'open-brainstorm': hasNewItems,
  'new-diagram': hasNewItems,
  'record-voice': () => hasScreen('voice-recorder'),
  'log-mood': () => hasScreen('mood-picker'),
  'mood-history': () => hasView('mood-history'),
  'open-templates': () => hasScreen('templates'),
  'insert-template': () => hasScreen('insert-template'),
  'present-note': hasSlides,
  'export-presentation-pdf': hasSlides,
  'view-digest': () => hasView('digest'),
  'view-chat': () => hasView('chat'),
  'view-insight': () => hasView('insight'),
  'view-visual-maps': () => hasView('visual-maps'),
  'view-diary': () => hasView('diary'),
}

/** Nobody should choose what can't be done. */
export const isAvailable = ({ id }: PaletteCommand): boolean => NEEDS[id]?.() ?? true
