import type { OpenFilePorts } from '../open-files/index.ts'
import type { FakeBridge } from './fake-bridge.ts'

/** What a session of an open file needs, over the files of a fake bridge. */
export function createFakeSessionPorts({ bridge, files }: FakeBridge) {
  const copies = new Map<string, string>()
  const told: string[] = []
  const foreign = new Set<string>()
  const fake = {
    copies,
    /** The messages to the user, in order. */
    told,
    /** Fails the next writes, if there is one. */
    fault: null as Error | null,
    /** Writes a text as another program would. */
    writeForeign(path: string, text: string) {
      foreign.add(text)
      files.set(path, text)
    },
    ports: {
      async read(path, known) {
        const text = await bridge.readNoteText(path, { known })
        return text && { ...text, isOwn: !foreign.has(text.text) }
      },
      async write(path, text, given) {
        const other = files.get(path)
        const answer = await bridge.writeNoteText(path, text, given)
        if ('current' in answer)
          return { current: answer.current && { ...answer.current, isOwn: !foreign.has(answer.current.text) } }
        if (fake.fault) {
          files.set(path, other!)
          throw fake.fault
        }
        if (!given.keepsOther) return answer
        files.set(`${path} (other)`, other!)
        return { ...answer, keptAs: `${path} (other)` }
      },
      keep: async (path, copy) => copies.set(path, copy).has(path),
      forget: async (path) => void copies.delete(path),
      findCopy: async (path) => copies.get(path) ?? null,
      onUnsaved: (_path, unsaved) => told.push(unsaved ? 'unsaved' : 'saved'),
      onFailure: () => told.push('failed'),
      onOtherKept: () => told.push('copied'),
    } satisfies OpenFilePorts,
  }
  return fake
}
