import { Check, ChevronDown, ChevronRight, Folder, FolderOpen, Globe, X } from 'lucide-react'
import { useState, type CSSProperties } from 'react'
import { askBrainController } from '#core/ask-brain/index.ts'
import { Icon, moveAlong, Popover } from '#core/ui/index.ts'
import { appStore, vaultTree } from '#core/workspace/index.ts'
import { folderDisplayName } from '../ask-scope.ts'
import { buildFolderScopeTree, type FolderNode } from './folder-scope-tree.ts'
import styles from './scope-picker.module.css'

interface FolderScopeNodeProps {
  node: FolderNode
  depth: number
  selected: string | null
  onSelect(path: string): void
}

export function FolderScopeNode({ node, depth, selected, onSelect }: FolderScopeNodeProps) {
  const [isExpanded, setExpanded] = useState(depth === 0)
  const { name, path, children } = node
  const isSelected = path === selected
  return (
    <>
      <div className={styles.node} style={{ '--depth': depth } as CSSProperties}>
        {children.length > 0 && (
          <button
            type="button"
            className={`icon-button small ${styles.turn}`}
            aria-label={`${isExpanded ? 'Collapse' : 'Expand'} ${name}`}
            aria-expanded={isExpanded}
            onClick={() => setExpanded(!isExpanded)}
          >
            <Icon of={isExpanded ? ChevronDown : ChevronRight} turns={!isExpanded} />
          </button>
        )}
        <button
          type="button"
          className="row"
          aria-pressed={isSelected}
          data-first={isSelected || undefined}
          onClick={() => onSelect(path)}
        >
          <Icon of={isSelected ? FolderOpen : Folder} />
          <span className="cut">{name}</span>
          {isSelected && <Icon of={Check} className="end" />}
        </button>
      </div>
      {isExpanded &&
        children.map((child) => (
          <FolderScopeNode key={child.path} node={child} depth={depth + 1} selected={selected} onSelect={onSelect} />
        ))}
    </>
  )
}

function FolderScopeTree({ scope, onChoose }: { scope: string | null; onChoose(path: string | null): void }) {
  const [tree] = useState(() => {
    const { notes, vaultPath } = appStore.getState()
    return buildFolderScopeTree(notes, vaultPath)
  })
  return (
    <nav className={styles.tree} aria-label="Folders" onKeyDown={(event) => moveAlong(event, { upright: true })}>
      <div className={styles.node}>
        <button type="button" className="row" aria-pressed={scope === null} onClick={() => onChoose(null)}>
          <Icon of={Globe} />
          Entire Vault
          {scope === null && <Icon of={Check} className="end" />}
        </button>
      </div>
      <hr />
      {tree.map((node) => (
        <FolderScopeNode key={node.path} node={node} depth={0} selected={scope} onSelect={onChoose} />
      ))}
    </nav>
  )
}

/** Limits the questions of the page to one folder. */
export function AskBrainFolderScopePicker() {
  const scope = appStore((state) => state.askBrainFolderScope)
  const vaultPath = appStore((state) => state.vaultPath)
  const hasFolders = vaultTree(({ index }) => index?.linesOf(index.root)[0]?.file.isDirectory ?? false)
  /** The pill, while the tree is open below it. */
  const [opener, setOpener] = useState<HTMLElement | null>(null)
  const setScope = appStore.getState().setAskBrainFolderScope
  // A chosen folder may have been the last one.
  if (!hasFolders && !scope) return null

  function choose(path: string | null) {
    const isOther = path !== null && path !== scope
    setScope(isOther ? path : null)
    if (isOther) askBrainController.scopeSet()
    setOpener(null)
  }
  function clear() {
    setScope(null)
    askBrainController.scopeCleared()
  }
  return (
    <span className={`chip ${styles.pill} ${scope ? styles.scoped : ''}`}>
      <button
        type="button"
        aria-haspopup="dialog"
        aria-expanded={opener !== null}
        onClick={(event) => setOpener(opener ? null : event.currentTarget)}
      >
        <Icon of={scope ? Folder : Globe} />
        <span className="cut">{folderDisplayName(scope, vaultPath) ?? 'Entire vault'}</span>
        {!scope && <Icon of={ChevronDown} className={styles.chevron} />}
      </button>
      {scope && (
        <button type="button" aria-label="Clear scope" data-tip="Clear scope" onClick={clear}>
          <Icon of={X} />
        </button>
      )}
      {opener && (
        <Popover opener={opener} label="Folder to ask" atEnd className={styles.popover} onClose={() => setOpener(null)}>
          <FolderScopeTree scope={scope} onChoose={choose} />
        </Popover>
      )}
    </span>
  )
}
