import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { prepareScan } from '../indexing/index.ts'
import type { Program } from './program.ts'
import type { Steps } from './subject.ts'

/** What happens once there is a desktop, in this order. */
export const readySteps = ({ telemetry, shell, subjects, dataFolder }: Program): Steps[] => [
  // Not awaited: a code that came with this launch may still be asked about.
  { attribution: () => void telemetry.attribution.closeHandoffWindow() },
  shell.open,
  { 'listing worker': prepareScan },
  ...subjects.map((subject) => subject?.start ?? {}),
  shell.start,
  {
    'what earlier versions left': () =>
      void rm(join(dataFolder, 'Service Worker'), { recursive: true, force: true }).catch(() => {}),
  },
]
