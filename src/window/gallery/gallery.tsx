import {
  Archive,
  Bookmark,
  Check,
  Eye,
  FileText,
  Folder,
  History,
  Link,
  List,
  Search,
  Star,
  TextAlignJustify,
} from 'lucide-react'
import { Fragment, useState, type ReactNode } from 'react'
import { ACCENT_PALETTES, applySettingsToDocument } from '#core/settings/appearance.ts'
import {
  AppLogo,
  confirmAction,
  Badge,
  BottomSheet,
  Button,
  Callout,
  Card,
  Checkbox,
  Chip,
  Dialog,
  EmptyState,
  IconButton,
  Keys,
  Modal,
  Popover,
  Progress,
  Row,
  Segments,
  Select,
  showMenu,
  Skeleton,
  Slider,
  Spinner,
  Switch,
  Tab,
  TabList,
  TextArea,
  TextField,
  TreeRow,
  UiRoot,
  ViewHeader,
  VirtualList,
  type MenuEntry,
} from '#core/ui/index.ts'
import { DialogCard } from '#core/ui/parts/dialog.tsx'
import { MenuPanel } from '#core/ui/parts/menu.tsx'
import { showMessage, Toast } from '#core/ui/parts/toast.tsx'
import { APP_THEMES, defaultSettings, type SettingsMap } from '#shared/settings/index.ts'
import './gallery.css'

const states = ['', 'is-hover', 'is-pressed', 'is-focus']
const nothing = () => {}
const manyRows = Array.from({ length: 100_000 }, (_, number) => `Note ${number + 1}`)
const colours = 'ground paper raised text text-2 text-3 accent accent-text success warning danger info'.split(' ')

const viewMenu: MenuEntry[] = [
  { label: 'Outline', icon: List, keys: 'Ctrl+Shift+O' },
  { label: 'Backlinks', icon: Link },
  'line',
  { label: 'Preview mode', icon: Eye },
  { label: 'Readable width', icon: TextAlignJustify, checked: true },
  { label: 'Version History', icon: History, disabled: true },
]
const noteMenu: MenuEntry[] = [
  { label: 'Open in New Tab' },
  { label: 'Toggle Bookmark' },
  'line',
  { label: 'Rename', keys: 'F2' },
  {
    label: 'Move to...',
    entries: [
      { label: 'Archive', icon: Archive },
      { label: 'Projects', icon: Folder, entries: [{ label: 'Garden path' }] },
    ],
  },
  'line',
  { label: 'Delete', danger: true },
]

const Part = ({ name, children }: { name: string; children: ReactNode }) => (
  <section>
    <h2>{name}</h2>
    <div>{children}</div>
  </section>
)

function Looks() {
  const [look, setLook] = useState(() => {
    const { dataset, classList } = document.documentElement
    return {
      theme: dataset.theme ?? 'default',
      mode: classList.contains('theme-light') ? 'light' : 'dark',
      accent: 'orange',
      compact: false,
      rtl: false,
    }
  })
  const change = (next: Partial<typeof look>) => {
    const now = { ...look, ...next }
    setLook(now)
    document.documentElement.dir = now.rtl ? 'rtl' : 'ltr'
    const settings = {
      'appearance.appTheme': now.theme,
      'appearance.theme': now.mode,
      'appearance.accentColor': now.accent,
      'appearance.compactMode': now.compact,
    }
    applySettingsToDocument({ ...defaultSettings(), ...settings } as SettingsMap)
  }
  const accents = Object.keys(ACCENT_PALETTES).map((value) => ({ value, label: value }))
  return (
    <div className="looks">
      <Select
        label="Theme"
        value={look.theme}
        choices={APP_THEMES.map(({ id, label }) => ({ value: id, label }))}
        onChange={(theme) => change({ theme })}
      />
      <Select label="Accent" value={look.accent} choices={accents} onChange={(accent) => change({ accent })} />
      <Segments
        label="Mode"
        value={look.mode}
        choices={[
          { value: 'light', label: 'Light' },
          { value: 'dark', label: 'Dark' },
        ]}
        onChange={(mode) => change({ mode })}
      />
      <Button kind="plain" onClick={() => change({ compact: !look.compact })}>
        Compact
      </Button>
      <Button kind="plain" onClick={() => change({ rtl: !look.rtl })}>
        Right to left
      </Button>
    </div>
  )
}

function Choices() {
  const [on, setOn] = useState(true)
  const [size, setSize] = useState(16)
  const [mode, setMode] = useState('Dark')
  return (
    <>
      <div className="line">
        <Switch label="Off" checked={!on} onChange={(value) => setOn(!value)} />
        <Switch label="Hover" className="is-hover" checked={false} onChange={nothing} />
        <Switch label="On" checked={on} onChange={setOn} />
        <Switch label="Focus" className="is-focus" checked onChange={nothing} />
        <Switch label="Disabled" checked disabled onChange={nothing} />
        <Checkbox label="Off" checked={!on} onChange={(value) => setOn(!value)} />
        <Checkbox label="Hover" className="is-hover" checked={false} onChange={nothing} />
        <Checkbox label="On" checked={on} onChange={setOn} />
        <Checkbox label="Some" some checked={false} onChange={nothing} />
        <Checkbox label="Focus" className="is-focus" checked onChange={nothing} />
        <Checkbox label="Disabled" checked disabled onChange={nothing} />
        <Slider label="Font Size" value={size} min={10} max={32} onChange={setSize} />
        <span className="number">{size}</span>
      </div>
      <div className="line">
        <Segments
          label="Mode"
          value={mode}
          choices={['Light', 'Dark', 'System'].map((value) => ({ value, label: value }))}
          onChange={setMode}
        />
      </div>
    </>
  )
}

function Fields() {
  const [text, setText] = useState('Reading room')
  return (
    <>
      <div className="line">
        <TextField label="Name" placeholder="Untitled" value="" onChange={nothing} />
        <TextField label="Name" className="is-hover" value={text} onChange={setText} />
        <TextField label="Name" className="is-focus" value={text} onChange={setText} />
        <TextField label="Name" disabled value={text} onChange={nothing} />
      </div>
      <div className="line top">
        <TextField
          label="Search"
          icon={Search}
          clearable
          placeholder="Search..."
          value={text}
          onChange={setText}
          style={{ width: 208 }}
        />
        <TextField
          label="Name"
          value="Refit budget"
          onChange={nothing}
          error="A note with this name already exists"
          style={{ width: 208 }}
        />
        <Select
          label="Language"
          value="en"
          choices={[
            { value: 'en', label: 'English' },
            { value: 'fr', label: 'Français' },
          ]}
          onChange={nothing}
        />
        <Select label="Language" disabled value="en" choices={[{ value: 'en', label: 'English' }]} onChange={nothing} />
        <TextArea label="Text" className="grow" value={text} onChange={setText} />
      </div>
    </>
  )
}

function Floating() {
  const [dialog, setDialog] = useState(false)
  const [opener, setOpener] = useState<HTMLElement | null>(null)
  const [modal, setModal] = useState(false)
  const [sheet, setSheet] = useState(false)
  return (
    <div className="line" onContextMenu={(event) => (event.preventDefault(), void showMenu(noteMenu, event))}>
      <Button onClick={(event) => void showMenu(noteMenu, event.currentTarget)}>Menu</Button>
      <Button onClick={() => setDialog(true)}>Dialog</Button>
      <Button
        onClick={() =>
          void confirmAction({
            title: 'Reset All Settings?',
            text: 'This cannot be undone.',
            action: 'Reset All',
            danger: true,
          })
        }
      >
        Question
      </Button>
      <Button onClick={(event) => setOpener(event.currentTarget)}>Popover</Button>
      <Button onClick={() => showMessage('success', 'File path copied')}>Message</Button>
      <Button onClick={() => showMessage('error', 'Could not save', { label: 'Try again', run: nothing })}>
        Message to act on
      </Button>
      <Button onClick={() => setModal(true)}>Modal</Button>
      <Button onClick={() => setSheet(true)}>Bottom sheet</Button>
      {modal && (
        <Modal label="Modal" onClose={() => setModal(false)}>
          <Card>A card over the whole window</Card>
        </Modal>
      )}
      <BottomSheet
        open={sheet}
        title="Reading room"
        onClose={() => setSheet(false)}
        actions={[
          { id: 'open', label: 'Open in New Tab', icon: FileText, onPress: nothing },
          { id: 'delete', label: 'Delete', icon: Archive, destructive: true, onPress: nothing },
        ]}
      />
      {opener && (
        <Popover opener={opener} label="Name" onClose={() => setOpener(null)}>
          <TextField label="Name" value="Beside what it belongs to" onChange={nothing} />
        </Popover>
      )}
      {dialog && (
        <Dialog
          title="Move note"
          onClose={() => setDialog(false)}
          footer={
            <Button kind="main" onClick={() => setDialog(false)}>
              Move
            </Button>
          }
        >
          <TextField label="Folder" value="Projects" onChange={nothing} />
        </Dialog>
      )}
    </div>
  )
}

export const Gallery = () => (
  <UiRoot>
    <div className="gallery">
      <div className="sheet">
        <Looks />
        <Part name="Buttons">
          <div className="states">
            {(['main', 'ordinary', 'plain', 'danger'] as const).map((kind) => (
              <Fragment key={kind}>
                <small>{kind}</small>
                {states.map((state) => (
                  <Button key={state} kind={kind} className={state}>
                    Export
                  </Button>
                ))}
                <Button kind={kind} disabled>
                  Export
                </Button>
              </Fragment>
            ))}
            <small>icon</small>
            {states.map((state) => (
              <IconButton key={state} icon={Search} label="Search" keys="Ctrl+Shift+F" className={state} />
            ))}
            <IconButton icon={Search} label="Search" disabled />
          </div>
        </Part>
        <Part name="Fields">
          <Fields />
        </Part>
        <Part name="Choices">
          <Choices />
        </Part>
        <Part name="Tabs">
          <TabList label="Open notes" className="line">
            <Tab name="Today" pinned chosen={false} onChoose={nothing} />
            <Tab name="Reading room" chosen onChoose={nothing} onClose={nothing} />
            <Tab name="Under the pointer" className="is-hover" chosen={false} onChoose={nothing} onClose={nothing} />
            <Tab
              name="A name too long for the room that it has"
              unsaved
              chosen={false}
              onChoose={nothing}
              onClose={nothing}
            />
          </TabList>
        </Part>
        <Part name="Menus">
          <div className="line top">
            <MenuPanel entries={viewMenu} onDone={nothing} />
            <MenuPanel entries={noteMenu} onDone={nothing} />
            <div className="grow">
              <Row icon={FileText}>Acoustic survey</Row>
              <Row icon={FileText} className="is-hover">
                Under the pointer
              </Row>
              <Row icon={FileText} chosen>
                Chosen
              </Row>
              <Row icon={FileText} className="is-focus">
                Focused
              </Row>
              <Row icon={FileText} note="Projects/Library refit">
                Refit budget
              </Row>
            </div>
          </div>
        </Part>
        <Part name="Floating parts">
          <Floating />
        </Part>
        <Part name="Heads and marks">
          <ViewHeader title="Kanban Boards" icon={List} onBack={nothing}>
            <Button>New board</Button>
          </ViewHeader>
          <div className="line">
            {[14, 24].map((size) => (
              <AppLogo key={size} size={size} />
            ))}
            <AppLogo size={64} variant="full" />
          </div>
        </Part>
        <Part name="Trees and lists">
          <div className="line top">
            <div style={{ width: 300 }} role="tree" aria-label="Notes">
              <TreeRow name="Projects" icon={Folder} depth={0} expanded kind="var(--accent-amber)" />
              <TreeRow
                name="Garden path"
                icon={Folder}
                depth={1}
                expanded={false}
                className="drop"
                kind="var(--accent-amber)"
              />
              <TreeRow
                name="Reading room"
                icon={FileText}
                depth={1}
                selected
                kind="var(--accent-text)"
                mark={<Star className="icon small solid" />}
              />
              <TreeRow name="Refit budget" icon={FileText} depth={1} className="is-hover" />
              <TreeRow name="Sourdough" icon={FileText} depth={1} className="idle" mark={<Badge>idle</Badge>} />
            </div>
            <VirtualList className="list" items={manyRows} keyOf={(name) => name}>
              {(name) => <Row icon={FileText}>{name}</Row>}
            </VirtualList>
          </div>
        </Part>
        <Part name="Small things">
          <div className="line">
            <Chip>library/refit</Chip>
            <Chip icon={Check} onRemove={nothing}>
              3
            </Chip>
            <Badge>Legacy</Badge>
            <Badge accent>Modified</Badge>
            <span className="tooltip">
              Search <Keys>Ctrl+Shift+F</Keys>
            </span>
            <span className="drop-here" style={{ position: 'static', height: 32, padding: '0 16px' }}>
              Drop to open in new tab
            </span>
          </div>
          <div className="line">
            <Toast tone="success" text="File path copied" />
            <Toast tone="info" text="A new version is ready" />
            <Toast tone="warning" text="Open a note first" />
            <Toast tone="error" text="Could not save" action={{ label: 'Try again', run: nothing }} />
          </div>
          <div className="line">
            <div className="pill">
              <Spinner />
              <span className="number">Indexing notes... 86/128</span>
            </div>
          </div>
          <div className="line top">
            {(['info', 'tip', 'warning', 'danger'] as const).map((kind) => (
              <div key={kind} className="grow">
                <Callout kind={kind} title={kind}>
                  Hang one lamp first.
                </Callout>
              </div>
            ))}
          </div>
        </Part>
        <Part name="Waiting and nothing">
          <div className="line top">
            <div className="grow" style={{ display: 'grid', gap: 16 }}>
              <Progress label="Import" part={0.64} />
              <Progress label="Import" />
              <Skeleton width="70%" />
              <Skeleton />
            </div>
            <EmptyState icon={Bookmark} title="No bookmarks yet">
              Right-click a note and select Bookmark
            </EmptyState>
            <Card className="pressable grow">
              <b>Weekly Digest</b>
              <p className="hint">View your weekly insights</p>
            </Card>
          </div>
        </Part>
        <Part name="Colours">
          <div className="colours">
            {colours.map((name) => (
              <span key={name}>
                <i style={{ background: `var(--${name})` }} />
                {name}
              </span>
            ))}
          </div>
        </Part>
        <Part name="Dialogs">
          <div className="stage">
            <DialogCard title="Change Folder Icon" onClose={nothing} style={{ width: 340 }}>
              Library refit
            </DialogCard>
            <DialogCard
              title="Reset All Settings?"
              question
              onClose={nothing}
              style={{ width: 384 }}
              footer={
                <>
                  <Button kind="plain">Cancel</Button>
                  <Button kind="danger">Reset All</Button>
                </>
              }
            >
              This will reset all settings to their default values. This cannot be undone.
            </DialogCard>
          </div>
        </Part>
      </div>
    </div>
  </UiRoot>
)
