import { registerScreen } from '#core/registry/screens.ts'

registerScreen('scratchpad', async () => ({ default: (await import('./scratchpad.tsx')).Scratchpad }))
