/**
 * Splits shell text into tokens with offsets; blanks and plain arguments get no token and leave
 * gaps. The tokenizer walks once from left to right. It judges a word by what is expected at that
 * place and then derives from the word and its kind what is expected next, so these two steps
 * can't be swapped.
 */
export type ShellTokenKind = 'command' | 'flag' | 'string' | 'variable' | 'keyword' | 'operator' | 'comment'
export interface ShellToken {
  from: number
  to: number
  kind: ShellTokenKind
}
/** The kind of the next word: a command, an argument, or the name and the `in` of a loop. */
type Expected = 'command' | 'argument' | 'name' | 'in'

/**
 * Longer signs stand before shorter ones, or `&&` would be read as two `&`. The sticky flag ties a
 * match to `lastIndex`, which the tokenizer sets before each read.
 */
const OPERATOR = /&&|\|\||;;|>>|&>|2>|[|;&()><]/y
const WORD = /(?:\\[^]|"(?:[^"\\]|\\[^])*(?:"|$)|'[^']*(?:'|$)|[^\s|;&()<>"'\\]|\\$)+/y
const RESERVED = new Set(
  'if then else elif fi while until do done esac function time ! { } for case select'.split(' '),
)

function kindOfWord(word: string, expected: Expected): ShellTokenKind | null {
  if (/^["']/.test(word)) return 'string'
  if (word.startsWith('$')) return 'variable'
  if (expected === 'in') return word === 'in' ? 'keyword' : null
  if (expected === 'command') {
    if (RESERVED.has(word)) return 'keyword'
    return /^[A-Za-z_]\w*=/.test(word) ? 'variable' : 'command'
  }
  return expected === 'argument' && word.startsWith('-') ? 'flag' : null
}
function expectAfter(word: string, kind: ShellTokenKind | null, expected: Expected): Expected {
  if (expected === 'name') return 'in'
  if (kind === 'keyword') {
    if (word === 'for' || word === 'case' || word === 'select') return 'name'
    return word === 'in' ? 'argument' : 'command'
  }
  // After `A=1` a command is still expected, so `run` in `A=1 run` is one. A word such as `$f` in
  // that place takes the place of the command itself.
  const isAssignment = expected === 'command' && kind === 'variable' && !word.startsWith('$')
  return isAssignment ? 'command' : 'argument'
}

export function tokenizeShellLine(text: string): ShellToken[] {
  const tokens: ShellToken[] = []
  let expected: Expected = 'command'
  let at = 0
  const read = (pattern: RegExp) => {
    pattern.lastIndex = at
    return pattern.exec(text)?.[0]
  }
  const add = (length: number, kind: ShellTokenKind | null) => {
    if (kind) tokens.push({ from: at, to: at + length, kind })
    at += length
  }
  while (at < text.length) {
    const sign = text[at]!
    if (/\s/.test(sign)) {
      if (sign === '\n') expected = 'command'
      at++
    } else if (sign === '#') {
      // A `#` gets here only where a word would start, because WORD reads it as part of a word in
      // `a#b`.
      const end = text.indexOf('\n', at)
      add((end < 0 ? text.length : end) - at, 'comment')
    } else {
      const operator = read(OPERATOR)
      if (operator) {
        // A redirection keeps the expectation: in `make 2> log -j`, `log` stays an argument and
        // `-j` a flag.
        if (!/[<>]/.test(operator)) expected = 'command'
        add(operator.length, 'operator')
        continue
      }
      const word = read(WORD) ?? sign
      const kind = kindOfWord(word, expected)
      expected = expectAfter(word, kind, expected)
      add(word.length, kind)
    }
  }
  return tokens
}
