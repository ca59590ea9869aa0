import { Lock, LockOpen } from 'lucide-react'
import { useId, useRef, useState, type FormEvent } from 'react'
import { fileProgress, protectedFilesService } from '#core/notes/index.ts'
import { holdKeysWhile } from '#core/focus/typed-ahead.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { Button, Callout, Checkbox, Dialog, Icon, Segments, Spinner, TextField } from '#core/ui/index.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import {
  findMissing,
  submitProtectedItem,
  type ProtectedItemCallbacks,
  type ProtectedItemInput,
  type ProtectedItemTarget,
} from './protected-item-request.ts'
import './protected-item-dialog.css'

const nameOf = (path: string) => withoutNoteSuffix((path.split(/[/\\]/).at(-1) || 'item').replace(/\.yorv-lock$/i, ''))

function textsOf({ mode, isDirectory }: ProtectedItemTarget) {
  const kind = isDirectory ? 'folder' : 'file'
  if (mode === 'protect') {
    const notice = isDirectory
      ? 'Yorv will encrypt every file in this folder on disk. The folder stays where it is; its contents unlock with your password.'
      : 'Yorv will replace this file with an encrypted container. Use a password you can remember.'
    const openFiles = isDirectory
      ? 'Recordings and other files attached to its notes are stored elsewhere, and are not encrypted.'
      : 'Recordings, pictures and other files that belong to it are not encrypted, and its copies share them.'
    return { title: 'Protect with password', action: 'Protect', notice, openFiles }
  }
  if (mode === 'remove') {
    const notice = `Yorv will restore this ${kind} as plaintext on disk and remove the encryption.`
    return { title: 'Remove password protection', action: 'Remove protection', notice }
  }
  return isDirectory
    ? { title: 'Unlock protected folder', action: 'Unlock', notice: null }
    : { title: 'Open protected item', action: 'Open', notice: null }
}

const METHODS = [
  { value: 'password', label: 'Password' },
  { value: 'recovery', label: 'Recovery' },
] as const

/**
 * Asks for the password that protects or opens a note or folder, or removes its protection. The dialog stays open until
 * that succeeds.
 */
export function ProtectedItemDialog(props: ProtectedItemTarget & ProtectedItemCallbacks & { onClose(): void }) {
  const { mode, path, note, info, isDirectory, onClose } = props
  const { title, action, notice, openFiles } = textsOf(props)
  const warningId = useId()
  const password = useRef<HTMLInputElement>(null)
  const [error, setError] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [typed, setInput] = useState<ProtectedItemInput>({
    method: 'password',
    password: '',
    confirmation: '',
    questions: [
      { question: 'What was your first school?', answer: '' },
      { question: 'What city did you grow up in?', answer: '' },
    ],
    answers: [],
  })
  // The questions come later than the dialog.
  const input = { ...typed, answers: info?.questions.map((_, at) => typed.answers[at] ?? '') ?? [] }
  const change = (changes: Partial<ProtectedItemInput>) => setInput((old) => ({ ...old, ...changes }))
  const changeQuestion = (at: number, changes: Partial<ProtectedItemInput['questions'][number]>) =>
    change({ questions: input.questions.with(at, { ...input.questions[at]!, ...changes }) })
  const close = () => !isBusy && onClose()
  const missing = findMissing(props, input)
  const progress = fileProgress(({ current }) => (current ? `${current.done} of ${current.total} files` : null))

  function fail(message: string | null) {
    setError(message)
    if (!message) return
    password.current?.focus()
    password.current?.select()
  }

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (isBusy || missing) return
    setError(null)
    setBusy(true)
    try {
      const submission = submitProtectedItem(props, input, props, protectedFilesService, trackEvent)
      // What is typed next is for the item that opens, or for another try.
      if (mode !== 'protect') holdKeysWhile(submission)
      fail(await submission)
    } catch (failure) {
      console.error('[protectedFiles] request failed:', failure)
      fail('Could not complete this action.')
    } finally {
      setBusy(false)
    }
  }

  return (
    // After a click beside a half-typed password, the rest of it would be written into the open note.
    <Dialog title={title} onClose={close} clickAway={!typed.password}>
      <form className="protected-item" onSubmit={(event) => void submit(event)}>
        <p className="item-name">
          <Icon of={mode === 'protect' ? Lock : LockOpen} />
          <b className="cut">{nameOf(path)}</b>
        </p>
        {notice && <p>{notice}</p>}
        {openFiles && <p>{openFiles}</p>}
        {mode !== 'protect' && info?.hasRecovery && (
          <Segments label="Method" value={input.method} choices={METHODS} onChange={(method) => change({ method })} />
        )}
        {input.method === 'password' ? (
          <TextField
            label="Password"
            placeholder="Password"
            type="password"
            data-first
            ref={password}
            autoComplete={mode === 'protect' ? 'new-password' : 'current-password'}
            value={input.password}
            onChange={(password) => change({ password })}
          />
        ) : (
          info?.questions.map((question, at) => (
            <div key={question}>
              <span className="question">{question}</span>
              <TextField
                label={question}
                value={input.answers[at]!}
                onChange={(answer) => change({ answers: input.answers.with(at, answer) })}
              />
            </div>
          ))
        )}
        {mode === 'protect' && (
          <>
            <TextField
              label="Confirm password"
              placeholder="Confirm password"
              type="password"
              autoComplete="new-password"
              value={input.confirmation}
              onChange={(confirmation) => change({ confirmation })}
            />
            <fieldset aria-describedby={warningId}>
              <legend>Recovery questions</legend>
              <p id={warningId} className="hint">
                You can leave the answers empty. Then nobody can open this {isDirectory ? 'folder' : 'file'} if you
                forget the password. Otherwise, whoever knows or guesses both answers can open it without the password.
              </p>
              {input.questions.map(({ question, answer }, at) => (
                <div key={at}>
                  <TextField
                    label={`Question ${at + 1}`}
                    value={question}
                    onChange={(text) => changeQuestion(at, { question: text })}
                  />
                  <TextField
                    label={`Answer ${at + 1}`}
                    placeholder="Answer"
                    value={answer}
                    onChange={(text) => changeQuestion(at, { answer: text })}
                  />
                </div>
              ))}
            </fieldset>
          </>
        )}
        {mode === 'remove' && note && (
          <>
            <p>
              "{nameOf(note)}" has no password of its own. To take only this note out of the protection, move it to
              another folder.
            </p>
            <label className="whole-folder">
              <Checkbox
                label="Remove the protection from all files of this folder"
                checked={input.isWholeFolder ?? false}
                onChange={(isWholeFolder) => change({ isWholeFolder })}
              />
              Remove the protection from all files of this folder
            </label>
          </>
        )}
        {error && (
          <div role="alert">
            <Callout kind="danger" title={error}>
              {null}
            </Callout>
          </div>
        )}
        <div className="buttons">
          <p className="hint" role="status">
            {isBusy ? progress : missing}
          </p>
          <Button kind="plain" disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" kind="main" disabled={isBusy || missing !== null}>
            {isBusy ? <Spinner /> : action}
          </Button>
        </div>
      </form>
    </Dialog>
  )
}
