/** A table of a TOML file, with its values as text. Of a key that contains dots, only the first part is kept. */
export interface TomlTable {
  /** Name of the table, with dots between its parts. Empty for values that stand before the first table. */
  name: string
  values: Map<string, string>
}

/** Returns the text of a value if it is a string. Undefined for any other value. */
export function tomlText(value: string | undefined): string | undefined {
  const [, quote, text] = /^("""|'''|"|')([^]*)\1$/.exec(value ?? '') ?? []
  return quote?.startsWith('"') ? text!.replace(/\\(["\\])/g, '$1') : text
}

/** Returns the position of the next character that is in `ends`. Comments, quoted texts and brackets are skipped. */
function skipTo(text: string, start: number, ends: string): number {
  let depth = 0
  for (let i = start; i < text.length; i++) {
    const char = text[i]!
    if (depth === 0 && ends.includes(char)) return i
    if (char === '#') {
      while (i + 1 < text.length && text[i + 1] !== '\n') i++
    } else if (char === '"' || char === "'") {
      const quote = text.startsWith(char.repeat(3), i) ? char.repeat(3) : char
      i += quote.length
      while (i < text.length && !text.startsWith(quote, i)) i += char === '"' && text[i] === '\\' ? 2 : 1
      i += quote.length - 1
    } else if ('[{'.includes(char)) depth++
    else if (']}'.includes(char)) depth--
  }
  return text.length
}

function keyParts(key: string): string[] {
  const parts = [...key.matchAll(/"([^"]*)"|'([^']*)'|([^\s."']+)/g)]
  return parts.map(([, double, single, bare]) => double ?? single ?? bare!)
}

/**
 * Reads the tables of a TOML file and their keys, which is all that is needed to find scripts. Mistakes in the file are no error.
 */
export function readTomlTables(text: string): TomlTable[] {
  let table: TomlTable = { name: '', values: new Map() }
  const tables = [table]
  for (let i = 0; i < text.length; i++) {
    const char = text[i]!
    if (/\s/.test(char)) continue
    if (char === '#') i = skipTo(text, i, '\n')
    else if (char === '[') {
      const brackets = text[i + 1] === '[' ? 2 : 1
      const end = skipTo(text, i + brackets, ']\n')
      table = { name: keyParts(text.slice(i + brackets, end)).join('.'), values: new Map() }
      tables.push(table)
      i = text[end] === '\n' ? end : skipTo(text, end + brackets, '\n')
    } else {
      const equals = skipTo(text, i, '=\n')
      if (text[equals] !== '=') {
        i = equals
        continue
      }
      const end = skipTo(text, equals + 1, '#\n')
      const [key] = keyParts(text.slice(i, equals))
      if (key !== undefined) table.values.set(key, text.slice(equals + 1, end).trim())
      i = text[end] === '#' ? skipTo(text, end, '\n') : end
    }
  }
  return tables
}
