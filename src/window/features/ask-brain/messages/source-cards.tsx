import { askBrainController, type AskBrainSource } from '#core/ask-brain/index.ts'
import { notesController } from '#core/notes/index.ts'
import styles from './messages.module.css'

function openSource({ path }: AskBrainSource) {
  askBrainController.resultClicked()
  if (path) notesController.open(path, true, 'ask_brain')
}

export const SourceCards = ({ sources }: { sources: readonly AskBrainSource[] }) => (
  <>
    <h2 className="caption">Sources</h2>
    <div className={styles.sources}>
      {sources.map((source, index) => (
        <button
          key={index}
          type="button"
          className={`card pressable ${styles.source}`}
          onClick={() => openSource(source)}
        >
          <span className="ask-brain-citation">{source.sourceId ?? `S${index + 1}`}</span>
          <b className="cut">{source.title}</b>
          {source.snippet && <i className="cut">"{source.snippet}"</i>}
        </button>
      ))}
    </div>
  </>
)
