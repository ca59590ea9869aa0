import { closeOverlay, openOverlay, openOverlays } from '#core/registry/overlays.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { TemplateUiAnswer, TemplateUiRequest } from '#workers/templates/messages.ts'

export interface TemplateQuestion {
  id: number
  request: TemplateUiRequest
  answer(answer: TemplateUiAnswer): void
}

let lastId = 0

const ask = (request: TemplateUiRequest) =>
  new Promise<TemplateUiAnswer>((answer) => {
    const id = ++lastId
    openOverlay('template-prompts', { id, request, answer })
    const stop = openOverlays.subscribe((open) => {
      if (open['template-prompts']?.id === id) return
      stop()
      // Closed without an answer; one that was given before stays.
      answer({ cancelled: true, value: null })
    })
  }).finally(() => closeOverlay('template-prompts'))

const inTurn = createSerialQueue()

/** Shows the questions of template scripts, one after the other. */
export const askUser = (request: TemplateUiRequest): Promise<TemplateUiAnswer> => inTurn(() => ask(request))
