import type {
  TemplateHostAnswer,
  TemplateHostOperation,
  TemplateHostRequest,
  TemplateWorkerMessage,
} from './messages.ts'

const waiting = new Map<number, (answer: TemplateHostAnswer) => void>()
let lastId = 0

export const tellWindow = (message: TemplateWorkerMessage): void => postMessage(message)

/** What only the window can answer. */
export function askWindow(op: TemplateHostOperation, payload?: unknown): Promise<TemplateHostAnswer> {
  const id = ++lastId
  const answer = new Promise<TemplateHostAnswer>((resolve) => waiting.set(id, resolve))
  tellWindow({ type: 'host_request', id, op, payload } satisfies TemplateHostRequest)
  return answer
}

export function takeAnswer(id: number, answer: TemplateHostAnswer): void {
  waiting.get(id)?.(answer)
  waiting.delete(id)
}
