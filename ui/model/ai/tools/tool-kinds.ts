import type { AiToolCall } from '@shared/ai/session-records.ts'
import { isRecord, parseMaybeJson, textOf } from '../tool-values.ts'

export type ToolCallKind =
  | 'read'
  | 'edit'
  | 'delete'
  | 'move'
  | 'search'
  | 'execute'
  | 'think'
  | 'fetch'
  | 'mcp'
  | 'app'
  | 'thread'
  | 'browser'
  | 'other'
/** The fields of a call that its classification depends on. */
export type CallToClassify = Pick<AiToolCall, 'name' | 'input' | 'output'> &
  Partial<Pick<AiToolCall, 'displayName' | 'displayInput' | 'kind' | 'locations'>>

export interface KindPresentation {
  icon: string
  /** Past tense for a finished call; `liveVerb` is used while it runs. */
  verb: string
  liveVerb: string
}
const kind = (icon: string, verb: string, liveVerb: string): KindPresentation => ({
  icon: `i-lucide-${icon}`,
  verb,
  liveVerb,
})
export const toolKindPresentation: Readonly<Record<ToolCallKind, KindPresentation>> = {
  read: kind('file-text', 'Read', 'Reading'),
  edit: kind('pencil', 'Edited', 'Editing'),
  delete: kind('trash-2', 'Deleted', 'Deleting'),
  move: kind('folder-input', 'Moved', 'Moving'),
  search: kind('search', 'Searched', 'Searching'),
  execute: kind('square-terminal', 'Ran', 'Running'),
  think: kind('brain', 'Thought', 'Thinking'),
  fetch: kind('globe', 'Fetched', 'Fetching'),
  mcp: kind('plug', 'Called', 'Calling'),
  app: kind('check', 'Did', 'Doing'),
  thread: kind('send', 'Sent', 'Sending'),
  browser: kind('globe', 'Browsed', 'Browsing'),
  other: kind('wrench', 'Used', 'Using'),
}

const PLAIN_VERBS: Readonly<Record<string, string>> = {
  Browsing: 'Browse',
  Calling: 'Call',
  Creating: 'Create',
  Deleting: 'Delete',
  Editing: 'Edit',
  Exploring: 'Explore',
  Fetching: 'Fetch',
  Listing: 'List',
  Moving: 'Move',
  Opening: 'Open',
  Reading: 'Read',
  Running: 'Run',
  Searching: 'Search',
  Sending: 'Send',
  Taking: 'Take',
  Updating: 'Update',
  Using: 'Use',
}
export const undoneVerb = (live: string): string => live.replace(/^\w+/, word => PLAIN_VERBS[word] ?? word)

/** Kinds that agents send with a call, as their protocol defines them. */
const CORE_KINDS = ['read', 'edit', 'delete', 'move', 'search', 'execute', 'think', 'fetch']
const NAMES: Partial<Record<ToolCallKind, string[]>> = {
  read: ['read', 'read file', 'notebookread'],
  edit: ['edit', 'edit file', 'multiedit', 'write', 'write file', 'notebookedit', 'file_change'],
  search: ['grep', 'glob', 'find', 'find files', 'ls', 'search', 'websearch'],
  execute: ['bash', 'terminal', 'command', 'exec'],
  fetch: ['webfetch', 'fetch'],
}
const toolNameKinds = new Map(
  Object.entries(NAMES).flatMap(([name, tools]) => tools.map(tool => [tool, name as ToolCallKind])),
)

/** Two forms in which some agents write the application's tools: "server_tool" and "tool (server MCP Server)". */
const OWN_NAME =
  /^(?:(?<first>velmora-thread-[\da-f]{6})_(?<tool>\w+)|(?<before>\w+) \((?<server>velmora-thread-[\da-f]{6}) MCP Server\))$/
/** Splits "mcp__server__tool" and "mcp.server.tool" into server and tool. */
function mcpNameParts(name: string): string[] {
  const { before = '', first, server, tool = before } = OWN_NAME.exec(name)?.groups ?? {}
  if (first || server) return [first ?? server!, tool]
  if (name.startsWith('mcp__')) return name.slice(5).split('__')
  return name.startsWith('mcp.') ? name.slice(4).split('.') : []
}
export function mcpServerOfToolName(name: string): string | null {
  return mcpNameParts(name)[0] || null
}
/** Finds the server and the tool of a call. If its input names them, that takes precedence over the call's name. */
export function toolServerAndName(name: string, input: unknown): { server: string | null; tool: string } {
  const parts = mcpNameParts(name)
  const value = parseMaybeJson(input)
  const { server, tool } = isRecord(value) ? value : {}
  return {
    server: textOf(server) || (parts.length > 1 && parts[0]) || null,
    tool: textOf(tool) || parts.at(-1) || name,
  }
}

export function inferToolKind({ kind: given, name }: CallToClassify, server: string | null): ToolCallKind {
  if (given && CORE_KINDS.includes(given)) return given as ToolCallKind
  return server ? 'mcp' : (toolNameKinds.get(name.trim().toLowerCase()) ?? 'other')
}

const TARGETS = ['command', 'cmd', 'file_path', 'notebook_path', 'path', 'pattern', 'query', 'url']
/** The command, path, pattern or URL that a call works on. */
export function toolTargetFromInput({ displayInput, input }: CallToClassify): string | null {
  const shown = parseMaybeJson(displayInput)
  if (typeof shown === 'string') return shown
  for (const value of [shown, parseMaybeJson(input)]) {
    if (!isRecord(value)) continue
    const fields = isRecord(value.arguments) ? { ...value.arguments, ...value } : value
    const target = TARGETS.map(key => fields[key])
      // Some agents send a command as a list of words, which are joined here.
      .map(found => (Array.isArray(found) ? found.join(' ') : found))
      .find((found): found is string => typeof found === 'string' && found.trim() !== '')
    if (target) return target.trim()
  }
  return null
}
