import { useTranslation } from '#core/language/index.ts'
import { isMacPlatform } from '#core/platform/index.ts'
import { Keys } from '#core/ui/index.ts'
import { formatShortcut } from '#shared/settings/index.ts'
import './fixed-keys.css'

export const FIXED_KEYS: [binding: string, name: string, text: string][] = [
  ['f6', 'nextPart', 'Next part of the window'],
  ['ctrl+tab', 'nextTab', 'Next tab'],
  ['mod+w', 'closeTab', 'Close tab'],
  ['f2', 'renameInTree', 'Rename in the file tree'],
  ['mod+f', 'findInNote', 'Find in the note'],
  ['alt+enter', 'followLink', 'Follow the link at the cursor'],
  ['mod+c', 'copy', 'Copy'],
  ['mod+x', 'cut', 'Cut'],
  ['mod+v', 'paste', 'Paste'],
]

/** The keys that always do the same, below those that can be changed. */
export function FixedKeys() {
  const { t } = useTranslation('settings')
  const rows = FIXED_KEYS.map(([binding, name, text]) => [
    t(`fixedKeys.${name}`, text),
    formatShortcut(binding, isMacPlatform()),
  ])
  rows.push([t('fixedKeys.leaveText', 'Leave the text'), t('fixedKeys.escapeThenTab', 'Escape, then Tab')])
  return (
    <section>
      <h2 className="caption">{t('fixedKeys.title', 'Always the same')}</h2>
      <dl className="fixed-keys">
        {rows.map(([text, keys]) => (
          <div key={text}>
            <dt>{text}</dt>
            <dd>
              <Keys>{keys!}</Keys>
            </dd>
          </div>
        ))}
      </dl>
    </section>
  )
}
