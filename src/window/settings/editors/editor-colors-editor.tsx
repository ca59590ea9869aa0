import { RotateCcw } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from '#core/language/index.ts'
import { Button, Dot, IconButton } from '#core/ui/index.ts'
import { EDITOR_COLOR_PRESETS, EDITOR_STYLE_ELEMENTS } from '#shared/settings/index.ts'
import { EDITOR_COLOR_LABELS, parseEditorStyles, withThemeColors, type ThemeColors } from './editor-colors.ts'
import './editor-colors-editor.css'

interface EditorColorsEditorProps {
  appTheme: string
  editorStylesJson: string
  onSave(json: string): void
}

/** The colours of headings, links and other parts of a note, as the user wants them in the current theme. */
export function EditorColorsEditor({ appTheme, editorStylesJson, onSave }: EditorColorsEditorProps) {
  const { t } = useTranslation('settings')
  // The new colours show at once; the setting follows.
  const [json, setJson] = useState({ stored: editorStylesJson, shown: editorStylesJson })
  if (json.stored !== editorStylesJson) setJson({ stored: editorStylesJson, shown: editorStylesJson })
  const styles = useMemo(() => parseEditorStyles(json.shown), [json.shown])
  const colors: ThemeColors = styles[appTheme] ?? {}

  const save = (next: ThemeColors) => {
    const text = JSON.stringify(withThemeColors(styles, appTheme, next))
    setJson({ ...json, shown: text })
    onSave(text)
  }
  return (
    <section className="editor-colors">
      <header>
        <h2>Editor Colors</h2>
        {Object.keys(colors).length > 0 && (
          <Button kind="plain" icon={RotateCcw} onClick={() => save({})}>
            Reset All
          </Button>
        )}
      </header>
      <p>
        Optional Markdown-only overrides for the <em>{appTheme}</em> app theme.
      </p>
      <h3 className="caption">Quick presets</h3>
      <div className="presets">
        {EDITOR_COLOR_PRESETS.map((preset) => (
          <Button key={preset.name} onClick={() => save({ ...preset.colors })}>
            {[preset.colors.h1, preset.colors.h2, preset.colors.bold].map((color, index) => (
              <Dot key={index} tint={color} />
            ))}
            {preset.name}
          </Button>
        ))}
      </div>
      <div className="colors">
        {EDITOR_STYLE_ELEMENTS.map((element) => {
          const color = colors[element]
          const { [element]: _old, ...others } = colors
          return (
            <div key={element} className="color near-here">
              <span>{EDITOR_COLOR_LABELS[element]}</span>
              {color && (
                <IconButton
                  small
                  className="near"
                  icon={RotateCcw}
                  label={t('resetToDefault', 'Reset to default')}
                  onClick={() => save(others)}
                />
              )}
              <label className={`color-well ${color ? '' : 'unset'}`}>
                <input
                  type="color"
                  aria-label={EDITOR_COLOR_LABELS[element]}
                  value={color ?? '#ffffff'}
                  onChange={(event) => save({ ...colors, [element]: event.target.value })}
                />
              </label>
            </div>
          )
        })}
      </div>
    </section>
  )
}
