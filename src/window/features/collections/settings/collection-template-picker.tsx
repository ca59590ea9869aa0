import { useState } from 'react'
import { finishBeforeLeaving } from '#core/lib/finish-before-leaving.ts'
import { COLLECTION_TEMPLATES, collectionsController, type CollectionTemplate } from '#core/collections/index.ts'
import { Icon } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { freeName } from '#shared/paths/index.ts'
import { collectionLook } from '../parts/collection-look.ts'
import { showErrorToast } from '../parts/show-error-toast.ts'
import styles from './settings.module.css'

interface CollectionTemplatePickerProps {
  /** The names of all collections. */
  takenNames: readonly string[]
  onCreated(): void
}

/** Shows a button for each kind of collection, which creates a collection of this kind. */
export function CollectionTemplatePicker({ takenNames, onCreated }: CollectionTemplatePickerProps) {
  const [isBusy, setBusy] = useState(false)

  async function create({ id, name }: CollectionTemplate) {
    const free = freeName(
      name,
      (count) => `${name} ${takenNames.length + count}`,
      (wanted) => takenNames.some((taken) => taken.toLowerCase() === wanted.toLowerCase()),
    )
    setBusy(true)
    try {
      const created = await finishBeforeLeaving(collectionsController.createCollection(id, free))
      uiController.showToast(`${created.name} is ready`, 'success')
      onCreated()
    } catch (error) {
      showErrorToast(error)
    } finally {
      setBusy(false)
    }
  }

  return (
    <div className={styles.templates}>
      {COLLECTION_TEMPLATES.map((template) => (
        <button
          key={template.id}
          type="button"
          className="card pressable"
          disabled={isBusy}
          onClick={() => void create(template)}
        >
          <span className="icon-tile">
            <Icon of={collectionLook(template).icon} />
          </span>
          <b>{template.name}</b>
          <span>{template.description}</span>
          <small>
            {template.fields
              .slice(0, 4)
              .map(({ label }) => label)
              .join(' · ')}
          </small>
        </button>
      ))}
    </div>
  )
}
