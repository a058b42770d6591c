import { createContext, Script } from 'node:vm'
import { templateSpans } from '@shared/automation-templates.ts'

export type Scope = Readonly<Record<string, unknown>>
type Evaluate = (scope: Scope) => unknown

const MAX_SOURCE = 10_000
const MAX_DEPTH = 60
const OPERATORS = /^(?:\?\?|\|\||&&|==|!=|<=|>=|\?\.|[-+*/%<>!?:()[\]{},.])/
const LITERALS: Readonly<Record<string, unknown>> = {
  true: true,
  false: false,
  null: null,
}

interface Token {
  kind: 'number' | 'text' | 'name' | 'operator' | 'end'
  value: string
  at: number
}
function tokenize(source: string): Token[] {
  const tokens: Token[] = []
  let at = 0
  while (at < source.length) {
    const rest = source.slice(at)
    const [blank] = /^\s*/.exec(rest)!
    if (blank) {
      at += blank.length
      continue
    }
    const number = /^\d+(?:\.\d+)?(?:e[+-]?\d+)?/i.exec(rest)?.[0]
    const name = /^[a-z_$][\w$]*/i.exec(rest)?.[0]
    const quoted = /^(["'])(?:\\.|(?!\1)[^\\])*\1/s.exec(rest)?.[0]
    const operator = OPERATORS.exec(rest)?.[0]
    const value = number ?? name ?? quoted ?? operator
    if (!value) throw new Error(`Unexpected “${rest[0]}”.`)
    const kind = number ? 'number' : name && name !== 'in' ? 'name' : quoted ? 'text' : 'operator'
    tokens.push({ kind, value, at })
    at += value.length
  }
  return [...tokens, { kind: 'end', value: '', at: source.length }]
}
const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', r: '\r' }
const unquote = (text: string) =>
  text.slice(1, -1).replace(/\\(.)/gs, (_, char: string) => ESCAPES[char] ?? char)

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null
/** Reads a field of a value. Inherited fields are left out, so that an expression can't get at the functions behind them. */
function member(target: unknown, key: unknown): unknown {
  if (typeof target === 'string' || Array.isArray(target)) {
    if (key === 'length') return target.length
    return /^-?\d+$/.test(String(key)) ? target.at(Number(key)) : undefined
  }
  return isRecord(target) && Object.hasOwn(target, String(key)) ? target[String(key)] : undefined
}
const textOf = (value: unknown) => (typeof value === 'string' ? value : formatValue(value))
const INSTANT = /^\d{4}-\d\d-\d\dT[\d:.]+(?:Z|[+-]\d\d:\d\d)$/
const instantOf = (value: unknown) =>
  typeof value === 'string' && INSTANT.test(value) ? Date.parse(value) : null
const UNITS: Readonly<Record<string, number>> = { ms: 1, s: 1000, m: 60_000, h: 3_600_000 }
/** Turns a duration such as "1h30m" into milliseconds. */
function durationOf(text: string): number {
  const parts = [...text.matchAll(/(\d+(?:\.\d+)?)(ms|[smh])/g)]
  if (!parts.length || parts.map(([part]) => part).join('') !== text.replace(/^-/, ''))
    throw new Error(`“${text}” is no duration. Write it as in 1h30m.`)
  const sum = parts.reduce((total, [, count, unit]) => total + Number(count) * UNITS[unit!]!, 0)
  return text.startsWith('-') ? -sum : sum
}
function compare(a: unknown, b: unknown): number {
  if (typeof a === 'number' && typeof b === 'number') return a - b
  const [one, other] = [textOf(a), textOf(b)]
  return one === other ? 0 : one < other ? -1 : 1
}
const sumOf = (list: readonly unknown[]) => list.reduce<number>((total, item) => total + Number(item), 0)
const sizeOf = (value: unknown) =>
  typeof value === 'string' || Array.isArray(value)
    ? value.length
    : isRecord(value)
      ? Object.keys(value).length
      : 0

type Method = (target: never, ...args: unknown[]) => unknown
const TEXT_METHODS: Readonly<Record<string, Method>> = {
  size: sizeOf,
  startsWith: (text: string, part) => text.startsWith(textOf(part)),
  endsWith: (text: string, part) => text.endsWith(textOf(part)),
  contains: (text: string, part) => text.includes(textOf(part)),
  matches: (text: string, pattern) => new RegExp(textOf(pattern), 'u').test(text.slice(0, MAX_SOURCE)),
  lowerAscii: (text: string) => text.replace(/[A-Z]+/g, part => part.toLowerCase()),
  upperAscii: (text: string) => text.replace(/[a-z]+/g, part => part.toUpperCase()),
  trim: (text: string) => text.trim(),
  split: (text: string, by) => text.split(textOf(by)),
}
const LIST_METHODS: Readonly<Record<string, Method>> = {
  size: sizeOf,
  sum: sumOf,
  avg: (list: unknown[]) => (list.length ? sumOf(list) / list.length : 0),
  sort: (list: unknown[]) => list.toSorted(compare),
  distinct: (list: unknown[]) => [...new Map(list.map(item => [JSON.stringify(item), item])).values()],
  flatten: (list: unknown[]) => list.flat(),
  slice: (list: unknown[], from, to) =>
    list.slice(Number(from ?? 0), to === undefined ? undefined : Number(to)),
  join: (list: unknown[], by = '') => list.map(textOf).join(textOf(by)),
}
const FUNCTIONS: Readonly<Record<string, (...args: unknown[]) => unknown>> = {
  has: value => value !== undefined,
  size: sizeOf,
  int: value => Math.trunc(Number(instantOf(value) ?? value)),
  double: Number,
  string: textOf,
  timestamp: value => new Date(textOf(value)).toISOString(),
  duration: value => durationOf(textOf(value)),
}
/** Functions that evaluate an expression for each item of a list, as in `tasks.filter(t, t.size == 's')`. */
const MACROS: Readonly<
  Record<string, (list: readonly unknown[], evaluate: (item: unknown) => unknown) => unknown>
> = {
  filter: (list, evaluate) => list.filter(evaluate),
  map: (list, evaluate) => list.map(evaluate),
  all: (list, evaluate) => list.every(evaluate),
  exists: (list, evaluate) => list.some(evaluate),
  exists_one: (list, evaluate) => list.filter(evaluate).length === 1,
  sortBy: (list, evaluate) =>
    list
      .map(item => ({ item, key: evaluate(item) }))
      .toSorted((a, b) => compare(a.key, b.key))
      .map(({ item }) => item),
}
function call(target: unknown, name: string, args: unknown[]): unknown {
  const methods = typeof target === 'string' ? TEXT_METHODS : Array.isArray(target) ? LIST_METHODS : {}
  if (!Object.hasOwn(methods, name)) throw new Error(`There is no “${name}” here.`)
  return methods[name]!(target as never, ...args)
}
function isSame(a: unknown, b: unknown): boolean {
  return a === b || (isRecord(a) && isRecord(b) && JSON.stringify(a) === JSON.stringify(b))
}
function isIn(item: unknown, target: unknown): boolean {
  if (Array.isArray(target)) return target.some(known => isSame(known, item))
  return isRecord(target) && Object.hasOwn(target, String(item))
}
/** Adds two values. That can also be a point in time and a duration. A missing text makes the whole text missing. */
function add(a: unknown, b: unknown): unknown {
  if (Array.isArray(a) && Array.isArray(b)) return [...(a as unknown[]), ...(b as unknown[])]
  if (typeof b !== 'number') {
    for (const nothing of [undefined, null]) if (a === nothing || b === nothing) return nothing
    return textOf(a) + textOf(b)
  }
  if (typeof a === 'number') return a + b
  const instant = instantOf(a)
  return instant === null ? textOf(a) + textOf(b) : new Date(instant + b).toISOString()
}
function subtract(a: unknown, b: unknown): unknown {
  const [from, to] = [instantOf(a), instantOf(b)]
  if (from === null) return Number(a) - Number(b)
  return to === null ? new Date(from - Number(b)).toISOString() : from - to
}

const BINARY: readonly Readonly<Record<string, (a: unknown, b: unknown) => unknown>>[] = [
  { '==': isSame, '!=': (a, b) => !isSame(a, b) },
  {
    '<': (a, b) => compare(a, b) < 0,
    '>': (a, b) => compare(a, b) > 0,
    '<=': (a, b) => compare(a, b) <= 0,
    '>=': (a, b) => compare(a, b) >= 0,
    in: isIn,
  },
  { '+': add, '-': subtract },
  {
    '*': (a, b) => Number(a) * Number(b),
    '/': (a, b) => Number(a) / Number(b),
    '%': (a, b) => Number(a) % Number(b),
  },
]

class Parser {
  private readonly tokens: Token[]
  private next = 0
  private depth = 0

  constructor(source: string) {
    this.tokens = tokenize(source)
  }
  private get token(): Token {
    return this.tokens[this.next]!
  }
  private take(...values: string[]): string | null {
    const { kind, value } = this.token
    if (kind !== 'operator' || !values.includes(value)) return null
    this.next++
    return value
  }
  private expect(value: string): void {
    if (!this.take(value))
      throw new Error(`“${value}” is missing${this.token.value ? ` before “${this.token.value}”` : ''}.`)
  }

  parse(): Evaluate {
    const result = this.choice()
    if (this.token.kind !== 'end') throw new Error(`Unexpected “${this.token.value}”.`)
    return result
  }
  private choice(): Evaluate {
    if (++this.depth > MAX_DEPTH) throw new Error('This expression is nested too deeply.')
    const test = this.either()
    let result = test
    if (this.take('?')) {
      const yes = this.choice()
      this.expect(':')
      const no = this.choice()
      result = scope => (test(scope) ? yes(scope) : no(scope))
    }
    this.depth--
    return result
  }
  private either(): Evaluate {
    let left = this.both()
    for (let sign = this.take('||', '??'); sign; sign = this.take('||', '??')) {
      const [one, other, isOr] = [left, this.both(), sign === '||']
      left = scope => (isOr ? one(scope) || other(scope) : (one(scope) ?? other(scope)))
    }
    return left
  }
  private both(): Evaluate {
    let left = this.binary(0)
    while (this.take('&&')) {
      const [one, other] = [left, this.binary(0)]
      left = scope => one(scope) && other(scope)
    }
    return left
  }
  private binary(level: number): Evaluate {
    const operators = BINARY[level]
    if (!operators) return this.unary()
    let left = this.binary(level + 1)
    for (let sign = this.take(...Object.keys(operators)); sign; sign = this.take(...Object.keys(operators))) {
      const [one, other, apply] = [left, this.binary(level + 1), operators[sign]!]
      left = scope => apply(one(scope), other(scope))
    }
    return left
  }
  private unary(): Evaluate {
    const sign = this.take('!', '-')
    if (!sign) return this.access()
    const inner = this.unary()
    return sign === '!' ? scope => !inner(scope) : scope => -Number(inner(scope))
  }
  private access(): Evaluate {
    let target = this.value()
    for (;;) {
      const of = target
      if (this.take('.', '?.')) {
        const { kind, value: key } = this.token
        if (kind !== 'name' && kind !== 'number') throw new Error('A name is missing after “.”.')
        this.next++
        if (!this.take('(')) target = scope => key.split('.').reduce(member, of(scope))
        else if (Object.hasOwn(MACROS, key)) target = this.macro(of, MACROS[key]!)
        else {
          const args = this.list(')')
          target = scope =>
            call(
              of(scope),
              key,
              args.map(arg => arg(scope)),
            )
        }
      } else if (this.take('[')) {
        const key = this.choice()
        this.expect(']')
        target = scope => member(of(scope), key(scope))
      } else return target
    }
  }
  private macro(of: Evaluate, run: (typeof MACROS)[string]): Evaluate {
    const { kind, value: name } = this.token
    if (kind !== 'name') throw new Error('A name for each item is missing.')
    this.next++
    this.expect(',')
    const each = this.choice()
    this.expect(')')
    return scope => {
      const list = of(scope)
      if (!Array.isArray(list)) throw new Error('Only a list has items.')
      return run(list, item => each({ ...scope, [name]: item }))
    }
  }
  private list(end: string): Evaluate[] {
    const items: Evaluate[] = []
    while (!this.take(end)) {
      if (items.length) this.expect(',')
      items.push(this.choice())
    }
    return items
  }
  private value(): Evaluate {
    const { kind, value } = this.token
    if (kind === 'end') throw new Error('The expression ends too early.')
    this.next++
    if (kind === 'number') return () => Number(value)
    if (kind === 'text') return () => unquote(value)
    if (kind === 'name') {
      if (Object.hasOwn(LITERALS, value)) return () => LITERALS[value]
      if (this.take('(')) {
        const args = this.list(')')
        const run = Object.hasOwn(FUNCTIONS, value) ? FUNCTIONS[value]! : null
        if (!run) throw new Error(`There is no function “${value}”.`)
        return scope => run(...args.map(arg => arg(scope)))
      }
      return scope => (Object.hasOwn(scope, value) ? scope[value] : undefined)
    }
    if (value === '(') {
      const inner = this.choice()
      this.expect(')')
      return inner
    }
    if (value === '[') {
      const items = this.list(']')
      return scope => items.map(item => item(scope))
    }
    if (value === '{') return this.record()
    throw new Error(`Unexpected “${value}”.`)
  }
  private record(): Evaluate {
    const entries: [string, Evaluate][] = []
    while (!this.take('}')) {
      if (entries.length) this.expect(',')
      const { kind, value } = this.token
      if (kind !== 'name' && kind !== 'text') throw new Error('A name is missing in “{ }”.')
      this.next++
      this.expect(':')
      entries.push([kind === 'text' ? unquote(value) : value, this.choice()])
    }
    return scope => Object.fromEntries(entries.map(([key, item]) => [key, item(scope)]))
  }
}

/** Prepares an expression. Throws if it isn't valid. It can read the given variables, and nothing else. */
export function compileExpression(source: string): Evaluate {
  if (source.length > MAX_SOURCE) throw new Error('This expression is too long.')
  return new Parser(source).parse()
}

/** Matches functions that may take very long even in a short expression. Such expressions are run with a time limit. */
const CAN_TAKE_LONG = /\b(?:matches|filter|map|all|exists|exists_one|sortBy)\s*\(/
const MOST_MS = 1000
const watched = createContext({ work: null as (() => unknown) | null })
const work = new Script('work()')
export function evaluateExpression(source: string, scope: Scope): unknown {
  const evaluate = compileExpression(source)
  if (!CAN_TAKE_LONG.test(source)) return evaluate(scope)
  watched.work = () => evaluate(scope)
  try {
    return work.runInContext(watched, { timeout: MOST_MS })
  } catch (error) {
    const isLate = (error as NodeJS.ErrnoException).code === 'ERR_SCRIPT_EXECUTION_TIMEOUT'
    throw isLate ? new Error('This expression takes too long.', { cause: error }) : error
  } finally {
    watched.work = null
  }
}

export function formatValue(value: unknown): string {
  if (value === null || value === undefined) return ''
  if (typeof value === 'string') return value
  return isRecord(value) ? JSON.stringify(value) : String(value as number)
}
/** Fills in the expressions of a text. If the text is a single one, the result keeps its type, for example that of a list. */
export function resolveTemplate(text: string, scope: Scope): unknown {
  const [span, ...more] = templateSpans(text)
  const isWhole =
    span &&
    !more.length &&
    new RegExp(`^\\s*\\{\\{\\s*$`).test(text.slice(0, span.from)) &&
    /^\s*\}\}\s*$/.test(text.slice(span.to))
  return isWhole ? evaluateExpression(span.source, scope) : renderTemplate(text, scope)
}
export function requireValue(value: unknown, source: string): unknown {
  if (value === undefined) throw new Error(`{{ ${source} }} has no value.`)
  return value
}
/** Formats a value that programs act on. If null left a gap, `rm -rf {{ folder }}/*` would become `rm -rf /*`. */
export const formatPresent = (value: unknown, source: string): string =>
  formatValue(requireValue(value ?? undefined, source))
/** Fills in the expressions of a text. `insert` turns each value into text that fits its place. */
export function renderTemplate(
  text: string,
  scope: Scope,
  insert: (value: unknown, source: string, before: string, after: string) => string = formatPresent,
): string {
  let result = ''
  let at = 0
  for (const { from, source, to } of templateSpans(text)) {
    result += text.slice(at, text.lastIndexOf('{{', from))
    at = text.indexOf('}}', to) + 2
    result += insert(requireValue(evaluateExpression(source, scope), source), source, result, text.slice(at))
  }
  return result + text.slice(at)
}
