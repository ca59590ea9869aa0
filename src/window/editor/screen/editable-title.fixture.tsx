import { notesController } from '#core/notes/index.ts'
import { EditableTitle } from './editable-title.tsx'

notesController.rename = () => Promise.reject(new Error('The disk is gone'))
const ignore = () => {}

const Title = () => (
  <EditableTitle
    path="/vault/Plan.md"
    hasChanges={false}
    isSaving={false}
    isDeleted={false}
    isBookmarked={false}
    isNew={false}
    editor={null}
    onToggleBookmark={ignore}
    onClearNewlyCreated={ignore}
  />
)

export default Title
