import type { ContentBlock, ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk'
import { newAttachmentId } from '@shared/ai/ids.ts'
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { FileDiff, FileLocation } from '@shared/ai/session-records.ts'
import type { ToolFinding } from '@shared/ai/turn-origins.ts'
import { z } from 'zod'
import { shortenDiff } from './shorten-diff.ts'

/** Length above which the middle of an output is left out, because a tool's output is sent to the page often. */
const MAX_OUTPUT = 48_000
const MAX_TITLE = 500
const MAX_PLACES = 200
const MAX_IMAGES = 12
/** Limit for the texts of all files that a single call changes. */
const MAX_DIFFS = 500_000
const MAX_DIFF = 16_000

export function shortenOutput(text: string): string {
  if (text.length <= MAX_OUTPUT) return text
  const left = text.length - MAX_OUTPUT
  return `${text.slice(0, MAX_OUTPUT / 4)}\n… ${left} characters left out …\n${text.slice((-MAX_OUTPUT * 3) / 4)}`
}
export const shortenTitle = (text: string | null | undefined): string =>
  text && text.length > MAX_TITLE ? `${text.slice(0, MAX_TITLE)}…` : (text ?? '')
/** Returns a tool's technical name, such as "mcp__shelf__find_book", in words. Null for a title that is made for people. */
export function toolInWords(title: string): string | null {
  // Some agents put the server behind the tool's name. It is only left out for Orvo's own one.
  const name = title.replace(/ \(velmora-thread-\w+ MCP Server\)$/, '')
  if (!/^[\w-]+$/.test(name) || !name.includes('_')) return null
  const words = name.split('__').at(-1)!.replaceAll('_', ' ').trim()
  return words.replace(/(^| )\w/g, start => start.toUpperCase())
}

export function contentText(content: ContentBlock | null | undefined): string {
  if (content?.type === 'text') return String(content.text ?? '')
  if (content?.type === 'resource_link') return content.uri
  return content?.type === 'resource' && 'text' in content.resource ? content.resource.text : ''
}
export const toolText = (content: readonly ToolCallContent[] | null | undefined): string =>
  (content ?? []).flatMap(part => (part.type === 'content' ? [contentText(part.content)] : [])).join('\n')
/** Removes a remark of diffs, which Claude Code reports as if it were a line of the file. */
const withoutRemark = (text: string): string =>
  text
    .split('\n')
    .filter(line => line !== ' No newline at end of file')
    .join('\n')
export const toolDiffs = (content: readonly ToolCallContent[] | null | undefined): FileDiff[] =>
  (content ?? []).flatMap(part => {
    if (part.type !== 'diff') return []
    const { newText, oldText, path } = part
    const old = typeof oldText === 'string' ? withoutRemark(oldText) : null
    return [{ path: String(path), oldText: old, newText: withoutRemark(String(newText ?? '')) }]
  })
export function shownDiffs(content: readonly ToolCallContent[] | null | undefined): FileDiff[] {
  const diffs = toolDiffs(content).slice(0, MAX_PLACES)
  const length = Math.min(MAX_DIFF, Math.floor(MAX_DIFFS / Math.max(1, diffs.length)))
  return diffs.map(diff => shortenDiff(diff, length))
}
/** Returns the command line in the input of a tool. Some agents send it as a list of words. */
export function toolCommand(input: string | null | undefined): string | null {
  try {
    const { command } = JSON.parse(input ?? '') as { command?: unknown }
    if (Array.isArray(command)) return command.join(' ')
    return typeof command === 'string' ? command : null
  } catch {
    return null
  }
}
/** Returns the images in a tool's result, such as screenshots. */
export const toolImages = (content: readonly ToolCallContent[] | null | undefined): AiAttachment[] =>
  (content ?? [])
    .flatMap(part => (part.type === 'content' && part.content?.type === 'image' ? [part.content] : []))
    .slice(0, MAX_IMAGES)
    .map(({ data, mimeType }) => ({
      id: newAttachmentId(),
      kind: 'image',
      name: `image.${/^image\/(\w+)/.exec(mimeType)?.[1] ?? 'png'}`,
      mimeType,
      size: Math.floor((data.length * 3) / 4),
      path: null,
      dataBase64: data,
      previewUrl: null,
    }))
export const toLocations = (locations: ToolCallUpdate['locations']): FileLocation[] =>
  (locations ?? []).slice(0, MAX_PLACES).map(({ path, line }) => ({ path, line: line ?? null }))

const TextOrNone = z.string().optional().catch(undefined)
const Finding = z
  .object({
    file: z.string().catch(''),
    line: z.number().optional().catch(undefined),
    severity: TextOrNone,
    category: TextOrNone,
    summary: TextOrNone,
    body: TextOrNone,
    failureScenario: TextOrNone,
    failure_scenario: TextOrNone,
    verdict: TextOrNone,
    outcome: TextOrNone,
  })
  .transform(({ body, failure_scenario: scenario, failureScenario = scenario, summary = body, ...rest }) =>
    summary ? { ...rest, summary, failureScenario } : null,
  )
  .catch(null)
const Review = z.object({ findings: z.array(Finding) })
/** Returns what a review has found, if an agent hands that in with this call. */
export function toFindings(rawInput: unknown): ToolFinding[] {
  // Some agents put the arguments beside the names of server and tool.
  const { arguments: args = rawInput } = Object(rawInput) as { arguments?: unknown }
  const { data } = Review.safeParse(args)
  return (data?.findings ?? []).filter(found => found !== null).slice(0, MAX_PLACES)
}

export function toJsonText(value: unknown): string {
  if (value === undefined || value === null) return ''
  return shortenOutput(typeof value === 'string' ? value : JSON.stringify(value))
}
