import type { TemplateQuestion } from './ask-user.ts'
import { TemplateMultiSuggesterModal } from './template-multi-suggester-modal.tsx'
import { TemplatePromptModal } from './template-prompt-modal.tsx'
import { TemplateSuggesterModal } from './template-suggester-modal.tsx'

/** Shows what a template's script asks. */
export default function TemplatePromptHost({ id, request, answer, onClose }: TemplateQuestion & { onClose(): void }) {
  const submit = (value: unknown) => answer({ cancelled: false, value })
  switch (request.kind) {
    case 'prompt':
      return <TemplatePromptModal key={id} {...request} onSubmit={submit} onCancel={onClose} />
    case 'suggester':
      return <TemplateSuggesterModal key={id} {...request} onSelect={submit} onCancel={onClose} />
    case 'multi_suggester':
      return <TemplateMultiSuggesterModal key={id} {...request} onSubmit={submit} onCancel={onClose} />
  }
}
