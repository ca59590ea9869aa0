type Operator = '+' | '-' | '*' | '/'

export interface CalculatorState {
  display: string
  stored: number | null
  operator: Operator | null
  /** The next digit begins a new number. */
  isWaiting: boolean
}

export const EMPTY_CALCULATOR: CalculatorState = { display: '0', stored: null, operator: null, isWaiting: false }

const LONGEST = 12

function formatResult(value: number): string {
  const text = String(value)
  return text.length > LONGEST ? value.toPrecision(8) : text
}

const operations: Record<Operator, (left: number, right: number) => number> = {
  '+': (left, right) => left + right,
  '-': (left, right) => left - right,
  '*': (left, right) => left * right,
  '/': (left, right) => (right === 0 ? 0 : left / right),
}

function withoutLast(display: string): string {
  return display.length === 1 || (display.length === 2 && display.startsWith('-')) ? '0' : display.slice(0, -1)
}

const isOperator = (key: string): key is Operator => key in operations

function pressOperator(state: CalculatorState, operator: Operator): CalculatorState {
  const { display, stored, operator: pending, isWaiting } = state
  const shown = Number(display)
  if (stored === null || !pending || isWaiting) return { display, stored: shown, operator, isWaiting: true }
  const result = operations[pending](stored, shown)
  return { display: formatResult(result), stored: result, operator, isWaiting: true }
}

function pressEquals(state: CalculatorState): CalculatorState {
  const { display, stored, operator } = state
  if (stored === null || !operator) return state
  return {
    display: formatResult(operations[operator](stored, Number(display))),
    stored: null,
    operator: null,
    isWaiting: true,
  }
}

/** A digit, a point, an operator, or one of "=", "AC", "%", "+/-" and "Backspace". */
export function pressCalculator(state: CalculatorState, key: string): CalculatorState {
  const { display, isWaiting } = state
  if (/^\d$/.test(key))
    return { ...state, display: isWaiting || display === '0' ? key : display + key, isWaiting: false }
  if (isOperator(key)) return pressOperator(state, key)
  switch (key) {
    case '.':
      if (isWaiting) return { ...state, display: '0.', isWaiting: false }
      return display.includes('.') ? state : { ...state, display: `${display}.` }
    case '=':
      return pressEquals(state)
    case 'AC':
      return EMPTY_CALCULATOR
    case '%':
      return { ...state, display: formatResult(Number(display) / 100) }
    case '+/-':
      return { ...state, display: formatResult(Number(display) * -1) }
    case 'Backspace':
      return isWaiting ? state : { ...state, display: withoutLast(display) }
    default:
      return state
  }
}
