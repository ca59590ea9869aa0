import type { CollectionDefinition, CollectionLookupResult } from '#core/collections/index.ts'
import { CollectionCover } from './collection-cover.tsx'
import styles from './parts.module.css'

interface LookupFaceProps {
  definition: CollectionDefinition
  result: CollectionLookupResult
  /** The second line. */
  line?: string
}

/** What a row shows of something that the catalogue has found. */
export const LookupFace = ({ definition, result, line }: LookupFaceProps) => (
  <>
    <span className={styles.thumbnail}>
      <CollectionCover definition={definition} name={result.name} source={result.coverUrl ?? null} />
    </span>
    <span className="cut">
      <b className="cut">{result.name}</b>
      {line && <small className="cut">{line}</small>}
    </span>
  </>
)
