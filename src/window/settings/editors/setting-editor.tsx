import { isNativeMobile } from '#core/platform/index.ts'
import { Switch } from '#core/ui/index.ts'
import type { SettingDefinition } from '#shared/settings/index.ts'
import { KeybindingRecorder } from '../shortcuts/keybinding-recorder.tsx'
import { AppThemeGrid } from './app-theme-grid.tsx'
import { FontPicker } from './font-picker.tsx'
import { LocalSuggestionModelCard } from './local-models/local-suggestion-model-card.tsx'
import { WhisperModelList } from './local-models/whisper-model-list.tsx'
import { McpServerCard } from './mcp-server-card.tsx'
import { NotePicker } from './note-picker.tsx'
import { NumberEditor } from './number-editor.tsx'
import { OllamaModelPicker } from './ollama-model-picker.tsx'
import { SecretEditor } from './secret-editor.tsx'
import { SelectEditor } from './select-editor.tsx'
import { TextEditor } from './text-editor.tsx'
import { TranscriptionProviderEditor } from './transcription-provider-editor.tsx'
import { VaultFolderPicker } from './vault-folder-picker.tsx'

export type SettingValue = boolean | number | string

export interface EditorProps<Value = SettingValue> {
  setting: SettingDefinition
  /** The translated title, read aloud. */
  label: string
  value: Value
  onChange(value: Value): void
}

const isSecret = (key: string) => key.includes('apiKey') || key.includes('password')

/** The editor that fits the type of a setting; some settings have one of their own. */
export function SettingEditor({ setting, label, value, onChange }: EditorProps) {
  const { key, type } = setting
  const text = { setting, label, value: String(value ?? ''), onChange }
  switch (type) {
    case 'boolean':
      if (key === 'editor.localSuggestionsEnabled')
        return <LocalSuggestionModelCard enabled={value === true} onChange={onChange} />
      if (key === 'advanced.mcpServerEnabled') return <McpServerCard enabled={value === true} onChange={onChange} />
      return <Switch label={label} checked={value === true} onChange={onChange} />
    case 'select':
      if (key === 'appearance.appTheme') return <AppThemeGrid value={text.value} onChange={onChange} />
      if (key === 'voice.whisperModelTier') return <WhisperModelList value={text.value} onChange={onChange} />
      if (key === 'voice.transcriptionProvider' && !isNativeMobile()) return <TranscriptionProviderEditor {...text} />
      return <SelectEditor {...text} />
    case 'number':
      return <NumberEditor setting={setting} label={label} value={Number(value)} onChange={onChange} />
    case 'font':
      return <FontPicker {...text} />
    case 'keybinding':
      return <KeybindingRecorder settingKey={key} label={label} value={text.value} onChange={onChange} />
    case 'string':
      if (key === 'ai.ollama.model') return <OllamaModelPicker {...text} />
      if (key === 'dailyNotes.folder') return <VaultFolderPicker {...text} />
      if (key === 'dailyNotes.templateFile') return <NotePicker {...text} />
      return isSecret(key) ? <SecretEditor {...text} /> : <TextEditor {...text} />
    case 'color':
      return (
        <input type="color" aria-label={label} value={text.value} onChange={(event) => onChange(event.target.value)} />
      )
  }
}
