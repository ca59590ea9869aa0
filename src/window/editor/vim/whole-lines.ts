import { CodeMirror, Vim } from '@replit/codemirror-vim'
import { lastFoldedLine, lastLineOf, place, refuse, visibleLine, type Motion, type Place } from './lines.ts'

type Operator = Parameters<typeof Vim.defineOperator>[1]
type Action = Parameters<typeof Vim.defineAction>[1]
type Editor = Parameters<Operator>[0]

let countsAsVim = false

/** Runs a command such as ":%norm" or ":sort", which must not reach the empty line behind the last line break. */
export function countAsVim(asVim: boolean, run: () => void) {
  const before = countsAsVim
  countsAsVim = asVim
  try {
    run()
  } finally {
    countsAsVim = before
  }
}

/** Where the cursor of normal mode stands: on a letter, never behind the last one. */
export function onLetter(cm: Editor, { line, ch }: Place): Place {
  const text = cm.getLine(line).slice(0, ch + 1)
  return place(line, text.length - (/.$/u.exec(text)?.[0].length ?? 0))
}

/** Takes whole lines out of the note, and what is folded away below them. Returns them with a line break behind each. */
function cutLines(cm: Editor, first: number, end: number): string {
  const last = Math.max(first, Math.min(lastFoldedLine(cm, end), lastLineOf(cm)))
  const text = `${cm.getRange(place(first, 0), place(last, Infinity))}\n`
  const isAtEnd = last === cm.lineCount() - 1
  // The last lines go with the line break before them.
  if (isAtEnd) cm.replaceRange('', first > 0 ? place(first - 1, Infinity) : place(0, 0), place(last, Infinity))
  else cm.replaceRange('', place(first, 0), place(last + 1, 0))
  // An empty line above them is now the note's end, which doesn't count as a line. The next "dd" must not take words.
  const lastLeft = isAtEnd || !text.trim() ? cm.lineCount() - 1 : lastLineOf(cm)
  const line = visibleLine(cm, Math.min(first, lastLeft))
  cm.setCursor(onLetter(cm, place(line, cm.getLine(line).search(/\S|$/))))
  return text
}

/** The vim layer cuts the last line with the line break before it, so that "p" also writes an empty line. */
const cut: Operator = (cm, { linewise, registerName }, ranges) => {
  const { visualBlock } = cm.state.vim
  const { anchor, head } = ranges[0]!
  const registers = Vim.getRegisterController()
  if (linewise && !visualBlock) {
    registers.pushText(registerName, 'delete', cutLines(cm, anchor.line, head.line - 1), true)
    return cm.getCursor()
  }
  const text = cm.getSelection()
  // The main one of a block's rows is where the selection ended.
  const start = cm.posFromIndex(cm.cm6.state.selection.ranges[0]!.from)
  cm.replaceSelections(ranges.map(() => ''))
  if (text) registers.pushText(registerName, 'delete', text, linewise, visualBlock)
  return onLetter(cm, start)
}

/** The "c" of the vim layer also takes the line break behind selected lines and empty ones, which joins the next line. */
const change: Operator = function (this: Record<'change', Operator>, cm, args, ranges, ...given) {
  const { visualMode, visualBlock } = cm.state.vim
  const { anchor, head } = ranges[0]!
  const isEmptyLine = !visualMode && !args.linewise && cm.getRange(anchor, head) === '\n'
  const fullLine = visualMode && args.linewise && !visualBlock
  return this.change(cm, { ...args, fullLine }, isEmptyLine ? [{ anchor, head: anchor }] : ranges, ...given)
}

/** The vim layer leaves the cursor where it was, so that "yapP" writes into the middle of the paragraph. */
const copy: Operator = function (this: Record<'yank', Operator>, cm, args, ranges, cursor, ...given) {
  const { visualMode, visualBlock } = cm.state.vim
  const { anchor, head } = ranges[0]!
  if (!args.linewise && !cm.getSelection()) return cursor
  // What is folded away below a line is copied with it.
  if (args.linewise && !visualBlock) cm.setSelection(anchor, place(lastFoldedLine(cm, head.line - 1) + 1, 0))
  const next = this.yank(cm, args, ranges, cursor, ...given)
  return visualMode ? next : onLetter(cm, place(anchor.line, args.linewise ? cursor.ch : anchor.ch))
}

/** The vim layer adds a blank behind another one, and joins the last line with the empty one behind it. */
const join: Action = (cm, { repeat = 1, keepSpaces }, vim) => {
  const { line } = cm.getCursor('start')
  const end = vim.visualMode ? cm.getCursor('end').line : line + repeat - 1
  let joint = cm.getCursor('start')
  for (let left = Math.min(Math.max(end, line + 1), lastLineOf(cm)) - line; left > 0; left--) {
    const [text, next] = [cm.getLine(line), cm.getLine(line + 1)]
    const indent = keepSpaces ? 0 : next.search(/\S|$/)
    const isApart = keepSpaces || /^$|\s$/.test(text) || indent === next.length
    joint = place(line, text.length)
    cm.replaceRange(isApart ? '' : ' ', joint, place(line + 1, indent))
  }
  if (vim.visualMode) Vim.exitVisualMode(cm, false)
  cm.setCursor(onLetter(cm, joint))
}

/** For the vim layer, "G" leads to the empty line behind the last line break. */
const toLastLine: Motion = function (this: Record<'moveToLineOrEdgeOfDocument', Motion>, cm, head, args, ...given) {
  const repeat = lastLineOf(cm) + (cm.getOption('firstLineNumber') as number)
  const line = args.repeatIsExplicit ? args : { ...args, repeatIsExplicit: true, repeat }
  return this.moveToLineOrEdgeOfDocument(cm, head, line, ...given)
}

/** An empty line is a word. In it, "ciw" would take the first word of the next line. */
const innerObject: Motion = function (this: Record<'textObjectManipulation', Motion>, cm, head, args, ...given) {
  const isEmptyWord = /w/i.test(args.selectedCharacter ?? '') && !cm.getLine(head.line)
  return isEmptyWord ? [head, place(head.line, 0)] : this.textObjectManipulation(cm, head, args, ...given)
}

/** Where "f", "F" or "%" find nothing, the vim layer stays, and would delete the letter under the cursor. */
const find = (motion: string): Motion =>
  function (this: Record<string, Motion>, cm, head, args, vim, input) {
    const found = this[motion]!(cm, head, args, vim, input)
    return found === head ? refuse(args, head, input.operator) : found
  }

/** Lets commands about lines write what Vim writes, also in the last line, in empty ones and with selected ones. */
export function keepLinesWhole() {
  Vim.defineOperator('delete', cut)
  Vim.defineOperator('changeText', change)
  Vim.mapCommand('c', 'operator', 'changeText', {}, {})
  Vim.mapCommand('s', 'operator', 'changeText', {}, { context: 'visual' })
  for (const key of 'CS') Vim.mapCommand(key, 'operator', 'changeText', { linewise: true }, { context: 'visual' })
  Vim.defineOperator('copyText', copy)
  Vim.mapCommand('y', 'operator', 'copyText', {}, {})
  Vim.defineAction('joinLines', join)
  Vim.defineEx('join', 'j', (cm, { selectionLine: line, selectionLineEnd: end = line }) => {
    cm.setCursor(place(line, 0))
    join(cm, { repeat: end - line + 1 }, cm.state.vim)
  })
  Vim.defineMotion('moveToLastLine', toLastLine)
  const jump = { forward: true, explicitRepeat: true, linewise: true, toJumplist: true }
  Vim.mapCommand('G', 'motion', 'moveToLastLine', jump, {})
  Vim.defineMotion('innerObject', innerObject)
  Vim.mapCommand('i<register>', 'motion', 'innerObject', { textObjectInner: true }, {})
  Vim.defineMotion('findCharacter', find('moveToCharacter'))
  Vim.mapCommand('f<character>', 'motion', 'findCharacter', { forward: true, inclusive: true }, {})
  Vim.mapCommand('F<character>', 'motion', 'findCharacter', { forward: false }, {})
  Vim.defineMotion('findBracket', find('moveToMatchedSymbol'))
  Vim.mapCommand('%', 'motion', 'findBracket', { inclusive: true, toJumplist: true }, {})

  const { lastLine, posFromIndex } = CodeMirror.prototype
  CodeMirror.prototype.lastLine = function () {
    return countsAsVim ? lastLineOf(this) : lastLine.call(this)
  }
  // After "p" has replaced selected lines, the vim layer looks for the end outside of a short note, and would throw.
  CodeMirror.prototype.posFromIndex = function (offset) {
    return posFromIndex.call(this, Math.max(0, Math.min(offset, this.cm6.state.doc.length)))
  }
}
