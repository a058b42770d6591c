interface Word {
  start: number
  text: string
}

/** The words of the last command in a line, split as a shell would. */
export function lastCommandWords(line: string): Word[] {
  let words: Word[] = []
  let word: Word | null = null
  let quote = ''
  for (let at = 0; at < line.length; at++) {
    const sign = line[at]!
    if (!quote && /\s|[;|&]/.test(sign)) {
      if (word) words.push(word)
      word = null
      const isDouble = sign === '&' && line[at + 1] === '&'
      if (sign === '\n' || sign === ';' || sign === '|' || isDouble) words = []
      else if (sign === '&') word = { start: at, text: sign }
      if (isDouble) at++
      continue
    }
    word ??= { start: at, text: '' }
    if (sign === '\\' && quote !== "'") word.text += line.slice(at, ++at + 1)
    else {
      if (!quote && (sign === '"' || sign === "'")) quote = sign
      else if (sign === quote) quote = ''
      word.text += sign
    }
  }
  if (word) words.push(word)
  return words
}

/** Finds the last command's start, after other commands and its variables. A recalled command replaces the text from here. */
export function findCommandReplacementStart(line: string): number {
  const first = lastCommandWords(line).find(({ text }) => !/^[A-Za-z_]\w*=/.test(text))
  return first?.start ?? line.length
}

export function currentShellWord(prefix: string): string {
  return /[\p{L}\p{N}_./~:-]*$/u.exec(prefix)![0]
}

/** A partly typed name, without its quoting. */
export interface BegunName {
  text: string
  /** The quotation mark that is still open. */
  quote: string
}
/** The name at the end of a line, which may be longer than the word to complete. */
export function readBegunName(line: string): BegunName {
  const last = lastCommandWords(line).at(-1)
  const written = last && last.start + last.text.length === line.length ? last.text : ''
  let [text, quote] = ['', '']
  for (let at = 0; at < written.length; at++) {
    const sign = written[at]!
    // A command substitution, such as `$(…)`, contains words of its own, so the name begins anew.
    const isInner = sign === '`' || (sign === '(' && written[at - 1] === '$')
    if (isInner && quote !== "'") text = quote = ''
    else if (sign === '\\' && quote !== "'") text += written[++at] ?? ''
    else if (sign === quote) quote = ''
    else if (!quote && (sign === '"' || sign === "'")) quote = sign
    else if (!quote && /[\s=<>(;|&]/.test(sign)) text = ''
    else text += sign
  }
  return { text, quote }
}
