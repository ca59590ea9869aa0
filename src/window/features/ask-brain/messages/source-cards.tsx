import { askBrainController, type AskBrainSource } from '#core/ask-brain/index.ts'
import { notesController } from '#core/notes/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { withoutFrontMatter } from '#shared/markdown/index.ts'
import { isBelow, pathBaseName } from '#shared/paths/index.ts'
import styles from './messages.module.css'

function openSource({ path, title }: AskBrainSource) {
  askBrainController.resultClicked()
  if (!path) return
  const { vaultPath, recentVaults } = appStore.getState()
  const vault = isBelow(path, vaultPath ?? '') ? undefined : recentVaults.find((other) => isBelow(path, other))
  if (vault) uiController.showToast(`“${title}” is in the vault “${pathBaseName(vault)}”`, 'info')
  else notesController.open(path, 'read', true, 'ask_brain')
}

/** A note often begins with its properties, and with its title, which stands on the card already. */
function snippetOf({ title, snippet }: AskBrainSource): string {
  const text = withoutFrontMatter(snippet).trim()
  const heading = `# ${title}`
  return `${text}\n`.startsWith(`${heading}\n`) ? text.slice(heading.length).trim() : text
}

/** Returns the id by which the answer cites the source. */
export const sourceIdOf = ({ sourceId }: AskBrainSource, index: number): string => sourceId ?? `S${index + 1}`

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
          <span className="ask-brain-citation">{sourceIdOf(source, index)}</span>
          <b className="cut">{source.title}</b>
          {snippetOf(source) && <i className="cut">"{snippetOf(source)}"</i>}
        </button>
      ))}
    </div>
  </>
)
