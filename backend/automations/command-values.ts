import { forEachChild, parse } from 'unbash'

type Node = Parameters<typeof forEachChild>[0]
type Command = Extract<Node, { type: 'Command' }>
type Word = Extract<Node, { type: 'Word' }>
/** Context of a value in a shell command, such as quotation marks or a calculation. It decides how the value is written. */
type Place = 'ansi' | 'bare' | 'code' | 'double' | 'number' | 'pattern' | 'single' | 'text' | 'word'

export interface CommandValue {
  source: string
  text: string
}
interface Edit {
  from: number
  to: number
  text: string
}

const MARK = /ORVO_VALUE_(\d+)_/g
/** Stands for a value while the command is being parsed. */
export const markOf = (number: number): string => `ORVO_VALUE_${number}_`
const nameOf = (number: number): string => `ORVO_VALUE_${number}`

const SHELL = /^(?:ash|bash|dash|ksh|sh|zsh)$/
const INTERPRETER = /^(?:bun|deno|flock|node|perl|php|python[\d.]*|ruby|runuser|su)$/
const TEXT_TOOL = /^(?:[gmn]?awk|g?sed)$/
/** Matches commands that only run their arguments as another command. */
const BEFORE_COMMAND = /^(?:builtin|command|exec)$/
const REMOTE = /^(?:rsh|ssh)$/
const PLACES: Readonly<Partial<Record<Node['type'], Place>>> = {
  SingleQuoted: 'single',
  AnsiCQuoted: 'ansi',
  DoubleQuoted: 'double',
  LocaleString: 'double',
  HereDocBody: 'double',
  Slice: 'number',
  ArithmeticBinary: 'number',
  ArithmeticCommand: 'number',
  ArithmeticExpansion: 'number',
  ArithmeticTernary: 'number',
  ArithmeticUnary: 'number',
  ArithmeticWord: 'number',
}
/** Parts of a command in which another command begins, even within quotation marks. */
const COMMANDS: readonly Node['type'][] = [
  'ArithmeticCommandExpansion',
  'CommandExpansion',
  'ProcessSubstitution',
]
const PLAIN_PARTS: readonly Node['type'][] = [
  'AnsiCQuoted',
  'DoubleQuoted',
  'Literal',
  'SingleQuoted',
  'Word',
]

const baseName = (word: Word | undefined) => word?.value.split('/').at(-1) ?? ''
function isPlain(node: Node): boolean {
  let isAll = PLAIN_PARTS.includes(node.type)
  forEachChild(node, child => (isAll &&= isPlain(child)))
  return isAll
}
/** Environment variable with the file that sets the values, if they are too long for variables of the environment. */
export const VALUES_FILE = 'ORVO_VALUES'
/** Shell code that reads the file. A command may start another shell, which doesn't inherit these values. */
const READ_VALUES = `[ -z "\${${VALUES_FILE}-}" ] || . "$${VALUES_FILE}"\n`
/** Quotes a text for `sh`, on every system. */
export const quote = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`
const wordsOf = ({ name, suffix }: Command): Word[] =>
  [name, ...suffix].filter((part): part is Word => part?.type === 'Word')

/**
 * Finds the scripts of `sed` and `awk`, because these can start other programs. A script is the first argument that is no option,
 * or one that follows `-e`.
 */
function findPatterns(command: Command): readonly Word[] {
  const words = wordsOf(command)
  const tool = words.findIndex(word => TEXT_TOOL.test(baseName(word)))
  if (tool < 0) return []
  const isAwk = baseName(words[tool]).endsWith('awk')
  const takesWord = isAwk ? /^-[Ffv]$/ : /^(?:-\w*[efl]|--(?:expression|file))$/
  const program = isAwk ? /^$/ : /^(?:-\w*e|--expression(?:=|$))/
  const found: Word[] = []
  let isGiven = false
  for (let at = tool + 1; at < words.length; at++) {
    const word = words[at]!
    if (word.value && !word.value.startsWith('-')) return isGiven ? found : [word]
    const isProgram = program.test(word.value)
    isGiven ||= isProgram || /^(?:-\w*f|--file)/.test(word.value)
    if (takesWord.test(word.value)) at++
    if (isProgram) found.push(...words.slice(at, at + 1))
  }
  return found
}
/** Finds arguments that another program runs as code. */
function findCode(command: Command): {
  words: readonly Word[]
  isShell: boolean
  isOwnShell: boolean
  runsInput: boolean
} {
  const all = wordsOf(command)
  const words = all.slice(all.findIndex(word => !BEFORE_COMMAND.test(word.value)))
  const first = baseName(words[0])
  if (first === 'eval') return { words: words.slice(1), isShell: true, isOwnShell: true, runsInput: false }
  if (first === 'trap') return { words: words.slice(1, 2), isShell: true, isOwnShell: true, runsInput: false }
  if (REMOTE.test(first)) return { words: words.slice(1), isShell: true, isOwnShell: false, runsInput: true }
  const at = words.findIndex(word => SHELL.test(baseName(word)) || INTERPRETER.test(baseName(word)))
  const isShell = SHELL.test(baseName(words[at]))
  if (at < 0) return { words: [], isShell, isOwnShell: false, runsInput: false }
  const flag = isShell ? /^-\w*c$/ : /^(?:-\w*[ceEpr]|--(?:command|eval|print))$/
  const option = words.findIndex((word, index) => index > at && flag.test(word.value))
  if (option < 0) {
    const runsFile = words.slice(at + 1).some(({ value }) => /^[^-]/.test(value))
    return { words: [], isShell, isOwnShell: false, runsInput: !runsFile }
  }
  // The value is written into the code itself, because programs such as `sudo` may not pass on environment variables.
  return { words: words.slice(option + 1, option + 2), isShell, isOwnShell: isShell && !at, runsInput: false }
}

/** Matches texts that can't end the quotation marks around them in a shell. Whole sentences are allowed. */
const STAYS_IN_SHELL = /^[^'"`$\\;|&<>\r\n]*$/
const STAYS_IN_CODE = /^[\p{L}\p{N}_ .:@%+,-]*$/u
/** Matches texts that do no harm in any language, even without quotation marks. */
const STAYS_ANYWHERE = /^[\p{L}\p{N}_./:=@%+,-]*$/u
/**
 * Finds values that become code by way of a shell variable, as in `x=…; eval "print $x"`. Returns the pattern that each has to
 * match. What commands print isn't followed.
 */
function findSpelled(script: Node): Map<Node, RegExp> {
  const held = new Map<string, Node[]>()
  const found = new Map<Node, RegExp>()
  const hold = (name: string, values: readonly Node[]) =>
    held.set(name, [...(held.get(name) ?? []), ...values])
  function findHeld(node: Node): void {
    if (node.type === 'Assignment' && node.value) hold(node.name, [node.value])
    if (node.type === 'For') hold(node.name.value, node.wordlist ?? [])
    forEachChild(node, findHeld)
  }
  function follow(node: Node, allowed: RegExp, isProgram: boolean): void {
    if (COMMANDS.includes(node.type)) return
    const name = node.type === 'ParameterExpansion' ? node.parameter : ''
    const read = node.type === 'SimpleExpansion' ? node.text.slice(1) : name
    for (const value of held.get(read) ?? []) {
      // If the value is the whole program, the person wants it to be run.
      const isMeant = isProgram && value.type === 'Word' && /^ORVO_VALUE_\d+_$/.test(value.value)
      if (isMeant || [STAYS_IN_CODE, allowed].includes(found.get(value)!)) continue
      found.set(value, allowed)
      follow(value, allowed, false)
    }
    forEachChild(node, child => follow(child, allowed, isProgram))
  }
  function findPrograms(node: Node): void {
    if (node.type === 'Command') {
      const { isShell, words } = findCode(node)
      for (const word of words) {
        const isProgram = words.length === 1 && /^"?\$(?:\w+|\{\w+\})"?$/.test(word.text)
        follow(word, isShell ? STAYS_IN_SHELL : STAYS_IN_CODE, isProgram)
      }
    }
    forEachChild(node, findPrograms)
  }
  findHeld(script)
  findPrograms(script)
  return found
}

const refusal = (source: string) =>
  new Error(
    `{{ ${source} }} would become part of a program, and holds more than letters and digits. Give it as an argument of its own.`,
  )
function write(value: CommandValue, number: number, place: Place): string {
  const { source, text } = value
  const variable = `\${${nameOf(number)}}`
  switch (place) {
    case 'ansi':
      return `'"${variable}"$'`
    case 'single':
      return `'"${variable}"'`
    case 'word':
      return `"${variable}"`
    case 'text':
      return text
    case 'number':
      if (/^-?\d+$/.test(text)) return text
      throw new Error(`{{ ${source} }} stands in a calculation, but is no whole number.`)
    case 'pattern':
      if (STAYS_IN_CODE.test(text)) return text
    // falls through
    case 'code':
      if (STAYS_ANYWHERE.test(text)) return text
      throw refusal(source)
    default:
      return variable
  }
}

/**
 * Writes values into a command in such a way that the shell never runs them as code. The command reads them from environment
 * variables. How these are written depends on the quotation marks, texts and calculations around them.
 */
function fill(text: string, values: readonly CommandValue[]): string {
  const marks = [...text.matchAll(MARK)].map(({ 0: { length }, 1: number, index }) => ({
    from: index,
    to: index + length,
    number: Number(number),
    place: 'bare' as Place,
  }))
  if (!marks.length) return text
  const edits: Edit[] = []
  const within = ({ end, pos }: { pos: number; end: number }) =>
    marks.filter(({ from, to }) => from >= pos && to <= end)
  const put = (range: { pos: number; end: number }, place: Place) => {
    for (const mark of within(range)) mark.place = place
  }
  /**
   * Writes the values in a part of the command. Its children are visited, too, because the text of a here-document comes after
   * the command that reads it.
   */
  function putAll(node: Node, place: Place): void {
    put(node, place)
    forEachChild(node, child => putAll(child, place))
  }

  /**
   * Variables that are used in calculations. Some shells run code in brackets there, so these variables may only contain numbers.
   */
  const counted = new Set<string>()
  function findCounted(node: Node): void {
    if (PLACES[node.type] === 'number')
      for (const [name] of text.slice(node.pos, node.end).matchAll(/[a-z_]\w*/gi)) counted.add(name)
    forEachChild(node, findCounted)
  }
  function visit(node: Node, around: Place): void {
    const isNew = COMMANDS.includes(node.type) || node.type === 'CompoundList'
    // In a calculation, quotation marks have no effect.
    const isCounted = node.type === 'Assignment' && counted.has(node.name ?? '')
    const own = isNew ? 'bare' : around === 'number' || isCounted ? 'number' : (PLACES[node.type] ?? around)
    const place = node.type === 'Word' && own === 'bare' ? 'word' : own
    put(node, place)
    forEachChild(node, child => visit(child, place))
    if (node.type === 'Assignment' && node.index) put(node.index, 'number')
    if (node.type === 'ParameterExpansion' && node.index) put(node.index, 'number')
    if (node.type === 'TestBinary' && /^-(?:eq|ne|lt|le|gt|ge)$/.test(node.operator)) put(node, 'number')
    if (node.type === 'HereDoc' && node.delimiter?.quoted && node.closing) keepText(node.delimiter, node)
    if (node.type === 'Command') guardCode(node)
    if (node.type === 'Pipeline')
      for (const [index, next] of node.commands.entries())
        if (index && next.type === 'Command' && findCode(next).runsInput)
          for (const before of node.commands.slice(0, index)) guardPrinted(before)
  }
  /** If a text is taken literally up to an end marker (a here-document), that gets a marker which no value contains. */
  function keepText(
    delimiter: { pos: number; end: number },
    { body, closing }: Extract<Node, { type: 'HereDoc' }>,
  ): void {
    let end = 'ORVO_END'
    while (values.some(value => value.text.includes(end)) || text.includes(end)) end += '_'
    put(body, 'text')
    edits.push({ from: delimiter.pos, to: delimiter.end, text: `'${end}'` })
    edits.push({ from: closing!.pos, to: closing!.end, text: end })
  }
  function guardCode(command: Command): void {
    if (baseName(command.name) === 'let') put(command, 'number')
    for (const word of findPatterns(command)) if (!/^ORVO_VALUE_\d+_$/.test(word.value)) put(word, 'pattern')
    const { isOwnShell, runsInput, words } = findCode(command)
    for (const word of words) {
      // If the value is the whole program, the person wants it to be run.
      const isWhole = words.length === 1 && /^ORVO_VALUE_\d+_$/.test(word.value)
      if (isWhole || !within(word).length) continue
      if (isOwnShell && isPlain(word)) {
        const code = fill(word.value, values)
        // Several words of `eval` are joined, and run in the same shell.
        edits.push({
          from: word.pos,
          to: word.end,
          text: quote(words.length > 1 ? code : READ_VALUES + code),
        })
      } else put(word, 'code')
    }
    if (runsInput) guardInput(command)
  }
  function guardInput({ prefix, suffix }: Command): void {
    for (const part of [...prefix, ...suffix])
      if (part.type === 'HereDoc' || part.type === 'HereString') putAll(part, 'code')
  }
  function guardPrinted(node: Node): void {
    if (node.type !== 'Command') return
    if (/^(?:echo|printf)$/.test(baseName(node.name))) putAll(node, 'code')
    else guardInput(node)
  }

  function guardSpelled(node: Node, allowed: RegExp): void {
    if (COMMANDS.includes(node.type)) return
    let isLeaf = true
    forEachChild(node, child => {
      isLeaf = false
      guardSpelled(child, allowed)
    })
    const stays = (text: string) => allowed.test(text) || STAYS_ANYWHERE.test(text)
    const refused = isLeaf && within(node).find(({ number }) => !stays(values[number - 1]!.text))
    if (refused) throw refusal(values[refused.number - 1]!.source)
  }

  const script = parse(text)
  const [problem] = script.errors ?? []
  if (problem) throw new Error(`This command can’t be read: ${problem.message}`)
  findCounted(script)
  forEachChild(script, child => visit(child, 'bare'))
  for (const [node, allowed] of findSpelled(script)) guardSpelled(node, allowed)

  for (const { from, number, place, to } of marks)
    if (!edits.some(edit => edit.from <= from && edit.to >= to)) {
      const isOpen = place === 'word' || place === 'double' || place === 'bare'
      const isEscaped = isOpen && /(?<!\\)(?:\\\\)*\\$/.test(text.slice(0, from))
      edits.push({ from: isEscaped ? from - 1 : from, to, text: write(values[number - 1]!, number, place) })
    }
  let result = ''
  let at = 0
  for (const edit of edits.toSorted((one, other) => one.from - other.from)) {
    result += text.slice(at, edit.from) + edit.text
    at = edit.to
  }
  return result + text.slice(at)
}

export interface FilledCommand {
  command: string
  /** The environment variables from which the command reads its values. */
  env: Record<string, string>
}
export function fillCommand(text: string, values: readonly CommandValue[]): FilledCommand {
  const env = values.map((value, index) => [nameOf(index + 1), value.text.replaceAll('\0', '')])
  return { command: fill(text, values), env: Object.fromEntries(env) as Record<string, string> }
}
export const assignVariables = (env: FilledCommand['env']): string =>
  Object.entries(env)
    .map(([name, value]) => `${name}=${quote(value)}`)
    .join(' ')
/** Returns the command as a single text that sets its variables itself. For a shell that is started somewhere else. */
export const withOwnVariables = ({ command, env }: FilledCommand): string =>
  Object.keys(env).length ? `export ${assignVariables(env)}\n${command}` : command
