/**
 * The fields at the head of a Markdown file. We write JSON, which YAML holds; people write plain words, lists, and fields
 * within a field.
 */
export interface FrontMatter {
  fields: Record<string, unknown>
  body: string
}

const isRecord = (value: unknown) => typeof value === 'object' && value !== null && !Array.isArray(value)

/**
 * Tries JSON first, so true, 3 and quoted text get their types. Plain words fail there and stay
 * text: off gives "off", and [a, b] gives a list of two.
 */
function readValue(text: string): unknown {
  const value = text.trim()
  if (!value) return ''
  try {
    return JSON.parse(value)
  } catch {
    const list = /^\[(.*)\]$/s.exec(value)?.[1]
    if (list !== undefined) return list.split(',').map(entry => readValue(entry))
    return value.replace(/^'(.*)'$/s, '$1')
  }
}

export function parseFrontMatter(text: string): FrontMatter | null {
  // The head must begin the text, after a byte order mark at most, and have at least one line,
  // even a blank one, between its two rows of dashes. Otherwise the result is null.
  const found = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)([\s\S]*)$/.exec(text)
  if (!found) return null
  const fields: Record<string, unknown> = {}
  let open = ''
  /** A text follows in lines of its own, whatever they look like. */
  let isText = false
  for (const line of found[1]!.split(/\r?\n/)) {
    const [, key, value] = /^([\w-]+):(.*)$/.exec(line) ?? []
    const [, entry] = /^\s+-\s+(.*)$/.exec(line) ?? []
    const [, inner, innerValue] = /^\s+([\w-]+):(.*)$/.exec(line) ?? []
    // A field at the left edge opens a new key, and the indented lines after it add to the key
    // opened last.
    if (key) {
      open = key
      isText = /^\s*[|>]-?\s*$/.test(value!)
      fields[key] = isText ? '' : readValue(value!)
    } else if (entry !== undefined && open) {
      const known = fields[open]
      fields[open] = [...(Array.isArray(known) ? (known as unknown[]) : []), readValue(entry)]
    } else if (inner && !isText && (fields[open] === '' || isRecord(fields[open]))) {
      // The first inner field turns the empty text into an object, as spreading an empty string
      // adds nothing.
      fields[open] = { ...(fields[open] as object), [inner]: readValue(innerValue!) }
    } else if (open && line.trim()) {
      const known = fields[open]
      if (typeof known === 'string') fields[open] = `${known} ${line.trim()}`.trim()
    }
  }
  return { fields, body: found[2]!.replace(/^\r?\n/, '') }
}

export function writeFrontMatter({ fields, body }: FrontMatter): string {
  // JSON escapes line breaks, so each value keeps to the one line on which parseFrontMatter looks
  // for it.
  const lines = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => `${key}: ${JSON.stringify(value)}`)
  return `---\n${lines.join('\n')}\n---\n\n${body.trimEnd()}\n`
}
