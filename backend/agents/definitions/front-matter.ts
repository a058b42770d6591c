import { isPlainRecord } from '@shared/value-coercers.ts'
import { isDeepStrictEqual } from 'node:util'
import { type Document, isMap, LineCounter, parseDocument, visit } from 'yaml'

type Fields = Record<string, unknown>
/** A Markdown file that begins with fields in YAML. `body` is the text below them. */
export interface FrontMatter {
  fields: Fields
  body: string
}

const split = (text: string) => {
  const found = /^\uFEFF?---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)?---[ \t]*(?:\r?\n|$)([\s\S]*)$/.exec(text)
  return found && { head: (found[1] ?? '').replaceAll('\r\n', '\n'), body: found[2]! }
}

function findRefusedLine(document: Document, lines: LineCounter): number | null {
  let offset = document.errors[0]?.pos[0] ?? null
  // Finds aliases without a target, because the parser doesn't report them as errors. YAML reads a text such as "*fast*" as an
  // alias, which refers to another value.
  visit(document, {
    Alias(_, alias) {
      if (offset !== null || alias.resolve(document)) return
      offset = alias.range![0]
    },
  })
  return offset === null ? null : lines.linePos(offset).line - 1
}
/** Adds missing quotation marks to a value. People write "description: Use when: asked", although it isn't valid YAML. */
function quoteLine(head: string, line: number): string | null {
  const lines = head.split('\n')
  const [, indent, key, value] = /^(\s*(?:- +)?)([\w-]+|\*):[ \t]*(.*)$/.exec(lines[line] ?? '') ?? []
  if (key === undefined) return null
  let end = line + 1
  while (lines[end]?.startsWith(`${indent!.replace('-', ' ')} `)) end++
  const words = [value!, ...lines.slice(line + 1, end)].map(part => part.trim()).join(' ')
  const isQuoted = /^(["']).*\1$/.test(words)
  if (isQuoted && key !== '*') return null
  lines.splice(
    line,
    end - line,
    `${indent}${key === '*' ? '"*"' : key}: ${isQuoted ? words : JSON.stringify(words)}`,
  )
  return lines.join('\n')
}
function readHead(head: string): Document {
  for (let text = head; ;) {
    const lineCounter = new LineCounter()
    const document = parseDocument(text, { lineCounter })
    const line = findRefusedLine(document, lineCounter)
    if (line === null) return document
    const mended = quoteLine(text, line)
    if (mended === null || mended === text)
      throw new Error(document.errors[0]?.message ?? `Line ${line + 1} of the head can't be read.`)
    text = mended
  }
}
const fieldsOf = (document: Document): Fields => {
  const fields: unknown = document.toJS()
  if (fields !== null && !isPlainRecord(fields)) throw new Error('The head of the file holds no fields.')
  return fields ?? {}
}

/** Reads the fields at the top of a Markdown file. Null if there are none. Throws if they aren't valid. */
export function parseFrontMatter(text: string): FrontMatter | null {
  const parts = split(text)
  if (!parts) return null
  return { fields: fieldsOf(readHead(parts.head)), body: parts.body.replace(/^\r?\n/, '') }
}

function change(document: Document, before: Fields, after: Fields, path: string[]): void {
  for (const key of new Set([...Object.keys(before), ...Object.keys(after)])) {
    const [was, is, place] = [before[key], after[key], [...path, key]]
    if (isDeepStrictEqual(was, is)) continue
    const there = document.getIn(place, true)
    if (is === undefined) document.deleteIn(place)
    else if (isPlainRecord(was) && isPlainRecord(is) && (there === undefined || isMap(there)))
      change(document, was, is, place)
    // Replaces only the value, so that a comment behind it stays.
    else document.setIn(place, typeof is === 'object' ? document.createNode(is) : is)
  }
}
/** Writes the fields that have changed. Everything else stays as the person wrote it, including comments. */
export function changeFrontMatter(text: string, before: FrontMatter, after: FrontMatter): string {
  const parts = split(text) ?? { head: '', body: '' }
  const document = readHead(parts.head)
  change(document, before.fields, after.fields, [])
  const body = before.body === after.body ? parts.body : `\n${after.body.trimEnd()}\n`
  return `---\n${document.toString({ lineWidth: 0 })}---\n${body}`
}
