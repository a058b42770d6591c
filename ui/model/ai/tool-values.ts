// Reads the arguments and results of tools: JSON, sometimes JSON inside JSON, sometimes plain text.

import { isPlainRecord } from '@shared/value-coercers.ts'

export type Fields = Record<string, unknown>
export const isRecord: (value: unknown) => value is Fields = isPlainRecord

/**
 * Numbers count as text; other values that aren't strings give an empty string.
 */
export function textOf(value: unknown): string {
  if (typeof value === 'number') return String(value)
  return typeof value === 'string' ? value.trim() : ''
}

/** The parsed JSON value, or the text itself when it isn't JSON; undefined for a blank text. */
export function parseMaybeJson(value: unknown): unknown {
  if (typeof value !== 'string') return value ?? undefined
  const text = value.trim()
  if (!text) return undefined
  // A JSON value starts with one of these characters, so other text skips the parser. Plain text
  // such as 'tests passed' gets through because of its t, fails to parse and is returned trimmed.
  if (!/^["[{\d\-tfn]/.test(text)) return text
  try {
    return JSON.parse(text) as unknown
  } catch {
    return text
  }
}
export function isEmptyToolValue(value: unknown): boolean {
  if (value === undefined || value === null) return true
  if (typeof value === 'string') return !value.trim()
  return Array.isArray(value) ? !value.length : isRecord(value) && !Object.keys(value).length
}
export function formatToolValue(value: unknown): string | undefined {
  if (isEmptyToolValue(value)) return undefined
  if (typeof value === 'string') return value.trim()
  // Circular structures and BigInts make `JSON.stringify` throw.
  try {
    return JSON.stringify(value, null, 2)
  } catch {
    return String(value)
  }
}

const CONTENT_TYPES = ['text', 'image', 'audio', 'resource', 'resource_link']
/**
 * `every` holds for an empty array, so `allowEmpty` decides: a bare [] is an ordinary result, but
 * an empty list in a `content` field still marks an MCP result.
 */
function isMcpContentList(value: unknown, allowEmpty = false): value is Fields[] {
  return (
    Array.isArray(value) &&
    (allowEmpty || value.length > 0) &&
    value.every(block => isRecord(block) && CONTENT_TYPES.includes(block.type as string))
  )
}
function mcpContentTexts(blocks: readonly Fields[]): string[] {
  return blocks.flatMap(({ text, type }) => (type === 'text' && typeof text === 'string' ? [text] : []))
}
/**
 * Undefined means that the value isn't in MCP form; an empty array means that it is but holds no
 * text block.
 */
function mcpTextLines(value: unknown): string[] | undefined {
  if (isMcpContentList(value)) return mcpContentTexts(value)
  if (!isRecord(value)) return undefined
  const inner = [value.content, isRecord(value.result) ? value.result.content : undefined]
  const blocks = inner.find(content => isMcpContentList(content, true)) as Fields[] | undefined
  return blocks && mcpContentTexts(blocks)
}

/**
 * Tries `error`, then `error.message`, then MCP text blocks, and last the plain output fields:
 * {"error":{"message":"No access"}} gives 'No access'. If none has text, the input comes back
 * unchanged, so the error isn't lost.
 */
export function toolCallErrorText(text: string): string {
  if (!/^["{[]/.test(text)) return text
  const value = parseMaybeJson(text)
  if (typeof value === 'string') return value
  const nonEmpty = (found: unknown): found is string => typeof found === 'string' && found !== ''
  if (isRecord(value)) {
    if (nonEmpty(value.error)) return value.error
    if (isRecord(value.error) && nonEmpty(value.error.message)) return value.error.message
  }
  const lines = mcpTextLines(value)
  if (lines?.length) return lines.join('\n')
  return (isRecord(value) && [value.stdout, value.output, value.content].find(nonEmpty)) || text
}

/** The last `count` lines that aren't blank, and the number of all lines. */
export function tailLines(text: string, count: number): { lines: string[]; total: number } {
  // Blank lines at the end are dropped before counting, but those in between count: 'a\n\nb\n'
  // with a count of 2 gives the lines a and b and a total of 3.
  const trimmed = text.trimEnd()
  if (!trimmed) return { lines: [], total: 0 }
  const lines: string[] = []
  let end = trimmed.length
  while (end >= 0 && lines.length < count) {
    // At position 0, `lastIndexOf` would treat -1 as 0 and find a leading line break again and
    // again, so the loop wouldn't end.
    const start = end ? trimmed.lastIndexOf('\n', end - 1) : -1
    const line = trimmed.slice(start + 1, end)
    if (line.trim()) lines.unshift(line)
    end = start
  }
  let total = 1
  for (let i = trimmed.indexOf('\n'); i >= 0; i = trimmed.indexOf('\n', i + 1)) total++
  return { lines, total }
}

/** A call's arguments. Some agents wrap them in a record with `server` and `tool`. */
export function toolCallArguments(input: unknown): Fields {
  const value = parseMaybeJson(input)
  if (!isRecord(value)) return {}
  // All three fields must fit, or a tool with a `server` argument of its own could be mistaken for
  // a wrapper.
  const isEnvelope =
    typeof value.server === 'string' && typeof value.tool === 'string' && isRecord(value.arguments)
  return isEnvelope ? (value.arguments as Fields) : value
}

const OUTPUT_FIELDS = ['output', 'success', 'error', 'content', '_meta']
/** The result that the tool returned, without the records that agents and MCP wrap around it. */
export function unwrapToolOutput(output: unknown): unknown {
  if (typeof output === 'string') {
    const value = parseMaybeJson(output)
    // Unwraps further only when parsing changed the text. Without this test, plain text would
    // parse to itself and recurse without end.
    return typeof value !== 'string' || value !== output.trim() ? unwrapToolOutput(value) : value
  }
  const firstText = (blocks: readonly Fields[], otherwise: unknown) => {
    // The first text block stands for the whole result; later ones are dropped.
    const [text] = mcpContentTexts(blocks)
    return text === undefined ? otherwise : unwrapToolOutput(text)
  }
  if (isMcpContentList(output)) return firstText(output, output)
  if (!isRecord(output)) return output
  if (isMcpContentList(output.content, true)) {
    const { structuredContent } = output
    // Structured content wins over the text blocks, which are used if it's missing or null.
    return structuredContent !== undefined && structuredContent !== null
      ? unwrapToolOutput(structuredContent)
      : firstText(output.content, output)
  }
  const { result } = output
  if (isRecord(result) && isMcpContentList(result.content, true)) return unwrapToolOutput(result)
  // { output: 'ok', success: true } becomes 'ok', but a record with a key outside the list stays
  // whole, because that key would be lost.
  if ('output' in output && Object.keys(output).every(key => OUTPUT_FIELDS.includes(key)))
    return unwrapToolOutput(output.output)
  return output
}
