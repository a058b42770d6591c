/** Variables that exist in every run. */
const RESERVED_NAMES = new Set(['currentProject', 'projects', 'automation', 'run', 'now', 'env'])
const LITERALS = new Set(['true', 'false', 'null'])

export function isReservedVariableName(name: string): boolean {
  return RESERVED_NAMES.has(name)
}
export function isValidVariableName(value: unknown): value is string {
  if (typeof value !== 'string') return false
  const name = value.trim()
  return /^[a-z_]\w*$/i.test(name) && !isReservedVariableName(name)
}
/** Whether the text is a variable or a member of one. */
export function isValidVariablePath(text: string): boolean {
  return /^[a-z_]\w*(?:\.\w+)*$/i.test(text) && !LITERALS.has(text)
}

export interface TemplateSpan {
  source: string
  from: number
  to: number
}
/** The end of the expression that begins at `start`. Braces in strings and objects are part of it. */
function findTemplateEnd(text: string, start: number): number {
  let depth = 0
  let quote: string | null = null
  for (let at = start; at < text.length; at++) {
    const char = text[at]!
    if (quote) {
      if (char === '\\') at++
      else if (char === quote) quote = null
    } else if (char === '"' || char === "'") quote = char
    else if (char === '{') depth++
    else if (char === '}' && depth > 0) depth--
    else if (char === '}' && text[at + 1] === '}') return at
  }
  return -1
}
/** The expressions between double braces, with their positions. */
export function templateSpans(text: string): TemplateSpan[] {
  const spans: TemplateSpan[] = []
  for (let open = text.indexOf('{{'); open >= 0;) {
    const end = findTemplateEnd(text, open + 2)
    if (end < 0) break
    const inner = text.slice(open + 2, end)
    const source = inner.trim()
    const from = open + 2 + (inner.length - inner.trimStart().length)
    spans.push({ source, from, to: from + source.length })
    open = text.indexOf('{{', end + 2)
  }
  return spans
}
export function templateExpressions(text: string): string[] {
  return templateSpans(text).map(({ source }) => source)
}

/** The variables that an expression reads, without duplicates. Skips words in strings and names of members. */
export function expressionIdentifiers(expression: string): string[] {
  const code = expression.replace(/(["'])(?:\\.|(?!\1)[^\\])*\1/gs, quoted => ' '.repeat(quoted.length))
  const names = [...code.matchAll(/[a-z_]\w*/gi)].filter(
    ({ index }) => !code.slice(0, index).trimEnd().endsWith('.') && !/\d/.test(code.charAt(index - 1)),
  )
  return [...new Set(names.map(([name]) => name))]
}

export interface ConditionOperator {
  value: string
  label: string
  /** Takes no second value. */
  unary: boolean
}
export const CONDITION_OPERATORS: readonly ConditionOperator[] = [
  { value: 'equals', label: 'Equals', unary: false },
  { value: 'notEquals', label: 'Not equals', unary: false },
  { value: 'contains', label: 'Contains', unary: false },
  { value: 'startsWith', label: 'Starts with', unary: false },
  { value: 'endsWith', label: 'Ends with', unary: false },
  { value: 'greaterThan', label: 'Greater than', unary: false },
  { value: 'lessThan', label: 'Less than', unary: false },
  { value: 'exists', label: 'Exists', unary: true },
  { value: 'notExists', label: 'Does not exist', unary: true },
  { value: 'truthy', label: 'Is truthy', unary: true },
  { value: 'falsy', label: 'Is falsy', unary: true },
  { value: 'expression', label: 'Expression', unary: true },
]
