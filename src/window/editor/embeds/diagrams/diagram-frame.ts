import { createSerialQueue } from '#shared/serial-queue.ts'
import type { DrawingAnswer, DrawingOrder, DrawnDiagram } from './draw-diagram.ts'

/** How long the frame may take to open, and then for each diagram. */
const OPENING_PATIENCE = 30_000
const DRAWING_PATIENCE = 10_000
/** Its process takes memory, and a new one is there soon. */
const IDLE_TIME = 60_000

export class DiagramTooLarge extends Error {}

interface Frame {
  port: MessagePort
  close(): void
}

/** Rejects with what `late` returns unless the answer comes in time. */
const inTime = <Answer>(answer: Promise<Answer>, patience: number, late: () => Error): Promise<Answer> => {
  let timer: ReturnType<typeof setTimeout>
  const timeout = new Promise<never>((_, reject) => (timer = setTimeout(() => reject(late()), patience)))
  return Promise.race([answer, timeout]).finally(() => clearTimeout(timer))
}

/** The frame has a process of its own, so that the window goes on while a large diagram is drawn. */
async function openFrame(): Promise<Frame> {
  const { default: code } = await import('./draw-diagram.ts?bundled')
  const element = document.createElement('iframe')
  element.src = '/diagram-sandbox.html'
  element.setAttribute('sandbox', 'allow-scripts')
  element.inert = true
  element.style.cssText =
    'position:fixed;inset:0 auto auto -10000px;width:1000px;height:1000px;border:0;visibility:hidden'
  const { port1: port, port2 } = new MessageChannel()
  const close = () => {
    port.close()
    element.remove()
  }
  const opened = new Promise((resolve, reject) => {
    port.onmessage = resolve
    element.onload = () => {
      const outer = element.contentWindow
      // A frame that isn't there can't even be asked for: the page is a stranger to this one.
      if (outer?.length) outer[0]!.postMessage(code, '*', [port2])
      else reject(new Error('The frame for diagrams is missing.'))
    }
  })
  document.body.append(element)
  try {
    await inTime(opened, OPENING_PATIENCE, () => new Error('The frame for diagrams did not open.'))
    return { port, close }
  } catch (error) {
    close()
    throw error
  }
}

const inTurn = createSerialQueue()
let frame: Frame | null = null
let idleTimer: ReturnType<typeof setTimeout> | undefined

function closeFrame() {
  frame?.close()
  frame = null
}

/** Rejects with what is wrong with the text. Returns null if nobody wants the diagram any more when its turn comes. */
export function drawInFrame(order: DrawingOrder, isWanted: () => boolean): Promise<DrawnDiagram | null> {
  return inTurn(async () => {
    if (!isWanted()) return null
    clearTimeout(idleTimer)
    const { port } = (frame ??= await openFrame())
    const answer = new Promise<DrawingAnswer>((resolve) => {
      port.onmessage = ({ data }: MessageEvent<DrawingAnswer>) => resolve(data)
    })
    port.postMessage(order)
    try {
      const result = await inTime(answer, DRAWING_PATIENCE, () => new DiagramTooLarge())
      if ('error' in result) throw new Error(result.error)
      return result.drawn
    } catch (error) {
      if (error instanceof DiagramTooLarge) closeFrame()
      throw error
    } finally {
      idleTimer = setTimeout(closeFrame, IDLE_TIME)
    }
  })
}
