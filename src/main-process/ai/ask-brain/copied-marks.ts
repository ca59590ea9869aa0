import type { AIStreamEvent } from '../providers/index.ts'

/** The marks around what a model gets to read. Small models copy them into their answers. */
const MARKS = /<\/?(?:rag_chunk|note_title|note_snippet|last_modified|user_question)\b[^<>]*>|\[\/note_snippet\]/g
/** What may become such a mark. */
const BEGUN = /<(?:\/?[a-z_]*|rag_chunk[^<>]*)$|\[(?:\/[a-z_]*)?$/

export async function* streamWithoutMarks(events: AsyncIterable<AIStreamEvent>): AsyncGenerator<AIStreamEvent> {
  let held = ''
  for await (const event of events) {
    if ('deltaText' in event) {
      const text = (held + event.deltaText).replace(MARKS, '')
      held = BEGUN.exec(text)?.[0] ?? ''
      yield { deltaText: text.slice(0, text.length - held.length) }
    } else {
      if (held) yield { deltaText: held }
      held = ''
      yield event
    }
  }
}
