import type { CommandPaletteGroup } from './palette-item.ts'

const MAX_LENGTH = 200
const MAX_DEPTH = 50

/**
 * Evaluates an arithmetic expression such as "2 * (3 + 4)". Returns null if the text isn't one, or if the result isn't finite.
 */
export function calculate(text: string): number | null {
  const tokens = text
    .replaceAll('×', '*')
    .replaceAll('÷', '/')
    .match(/\d+(?:\.\d+)?|\.\d+|\*\*|\S/g)
  if (!tokens || text.length > MAX_LENGTH || !/\d/.test(text) || !/[-+*/%^]/.test(text)) return null
  let at = 0
  let depth = 0
  const take = (...wanted: string[]) => (wanted.includes(tokens[at] ?? '') ? tokens[at++] : undefined)

  function sum(): number {
    let value = product()
    for (let sign = take('+', '-'); sign; sign = take('+', '-'))
      value += sign === '+' ? product() : -product()
    return value
  }
  function product(): number {
    let value = power()
    for (let sign = take('*', '/', '%'); sign; sign = take('*', '/', '%')) {
      const other = power()
      value = sign === '*' ? value * other : sign === '/' ? value / other : value % other
    }
    return value
  }
  function power(): number {
    if (take('-')) return -power()
    const base = single()
    return take('^', '**') ? base ** power() : base
  }
  function single(): number {
    if (take('(')) {
      if (++depth > MAX_DEPTH) return Number.NaN
      const value = sum()
      depth--
      return take(')') ? value : Number.NaN
    }
    const token = tokens![at++] ?? ''
    return /^[\d.]/.test(token) ? Number(token) : Number.NaN
  }
  const value = sum()
  if (at < tokens.length || !Number.isFinite(value)) return null
  // Removes the error of binary fractions, such as in 0.30000000000000004.
  return Number.isInteger(value) ? value : Number(value.toPrecision(14))
}

/** Returns an item that shows the result of an expression, and copies it when chosen. Null if the text isn't an expression. */
export function buildCalculatorGroup(
  term: string,
  copy: (text: string) => unknown,
): CommandPaletteGroup | null {
  const expression = term.trim()
  const value = calculate(expression)
  if (value === null) return null
  const text = String(value)
  return {
    id: 'calculator',
    label: 'Calculator',
    items: [
      {
        id: 'calculator:result',
        kind: 'system',
        label: `= ${text}`,
        description: expression,
        icon: 'i-lucide-calculator',
        onSelect: () => copy(text),
      },
    ],
  }
}
