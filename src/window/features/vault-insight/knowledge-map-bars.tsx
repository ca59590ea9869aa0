import { TopicBar } from '#features/digest/index.ts'
import type { KnowledgeMapEntry } from '#shared/channels/digest.ts'

export function KnowledgeMapBars({ topics }: { topics: readonly KnowledgeMapEntry[] }) {
  const largest = Math.max(...topics.map(({ noteCount }) => noteCount))
  return (
    <ul>
      {topics.map(({ tag, noteCount }) => (
        <TopicBar key={tag} tag={tag} noteCount={noteCount} largest={largest} />
      ))}
    </ul>
  )
}
