import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { BLOCK_TYPE_PALETTE, plannerSettingsWriter, type PlannerBlockType } from '#core/planner/index.ts'
import { IconButton, isLeftForNow, leaveOnEnter, moveAlong, TextField, useBeforeLeaving } from '#core/ui/index.ts'
import styles from './settings.module.css'

interface BlockTypeEditorRowProps {
  type: PlannerBlockType
  types: readonly PlannerBlockType[]
}

const { setTypes, dropTypes } = plannerSettingsWriter

export function BlockTypeEditorRow({ type, types }: BlockTypeEditorRowProps) {
  const [name, setName] = useState(type.name)
  const [isOpen, setOpen] = useState(false)
  const replace = (patch: Partial<PlannerBlockType>, action: 'rename' | 'recolor') =>
    setTypes(
      types.map((other) => (other.id === type.id ? { ...other, ...patch } : other)),
      action,
    )

  function commitName() {
    const next = name.trim()
    setName(next || type.name)
    if (next && next !== type.name) replace({ name: next }, 'rename')
  }
  useBeforeLeaving(name !== type.name, commitName)

  return (
    <li>
      <div className={styles.type}>
        <button
          type="button"
          className={styles.colour}
          style={{ background: type.color }}
          aria-label={`Colour for ${type.name}`}
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        />
        <TextField
          label="Type name"
          dir="auto"
          value={name}
          onChange={setName}
          onBlur={(event) => isLeftForNow(event) || commitName()}
          onKeyDown={leaveOnEnter}
        />
        <code dir="ltr">#{type.id}</code>
        <IconButton
          icon={Trash2}
          label={`Delete ${type.name}`}
          data-tip="Delete type"
          onClick={() => {
            dropTypes(
              types.filter(({ id }) => id !== type.id),
              'delete',
            )
          }}
        />
      </div>
      {isOpen && (
        <div className={styles.palette} role="radiogroup" aria-label="Colour" onKeyDown={(event) => moveAlong(event)}>
          {BLOCK_TYPE_PALETTE.map((color) => (
            <button
              key={color}
              type="button"
              role="radio"
              className={styles.colour}
              style={{ background: color }}
              aria-label={color}
              aria-checked={color === type.color}
              onClick={() => {
                replace({ color }, 'recolor')
                setOpen(false)
              }}
            />
          ))}
        </div>
      )}
    </li>
  )
}
