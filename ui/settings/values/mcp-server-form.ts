import type { McpServer, McpTransport } from '@shared/settings/agent-settings.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { normalizeMcpServers } from './mcp-servers.ts'

export interface McpServerForm {
  name: string
  id: string
  kind: McpTransport['kind']
  command: string
  /** The program's arguments, one in each line. */
  args: string
  env: Record<string, string>
  url: string
  /** HTTP headers as JSON. */
  headers: string
  /** Projects in which the server is available: "all", or "project:" and a project's id. */
  scope: string
}
const PROJECT = 'project:'

export function toMcpServerForm(server?: McpServer): McpServerForm {
  const transport = server?.transport
  const stdio = transport?.kind === 'stdio' ? transport : undefined
  const http = transport?.kind === 'http' ? transport : undefined
  return {
    name: server?.name ?? '',
    id: server?.id ?? '',
    kind: transport?.kind ?? 'stdio',
    command: stdio?.command ?? '',
    args: stdio?.args.join('\n') ?? '',
    env: { ...stdio?.env },
    url: http?.url ?? '',
    headers: JSON.stringify(http?.headers ?? {}, null, 2),
    scope: server?.projectId ? PROJECT + server.projectId : 'all',
  }
}

function parseHeaders(text: string): Record<string, string> | null {
  try {
    const headers: unknown = JSON.parse(text)
    const isSound =
      isPlainRecord(headers) &&
      Object.entries(headers).every(([name, value]) => name.trim() && typeof value === 'string')
    return isSound ? (headers as Record<string, string>) : null
  } catch {
    return null
  }
}
const isWebAddress = (text: string) =>
  URL.canParse(text) && ['http:', 'https:'].includes(new URL(text).protocol)

/** Returns the first error in the form. Null if the server can be saved. */
export function validateMcpServerForm(
  form: McpServerForm,
  servers: readonly McpServer[],
  editedId?: string,
): string | null {
  const { command, env, headers, id, kind, name, url } = form
  if (!name.trim()) return 'Name is required'
  if (!/^[a-z0-9-]+$/.test(id) || id === 'orvo')
    return 'Use lowercase letters, digits and dashes; orvo is reserved'
  if (servers.some(server => server.id === id && id !== editedId))
    return 'A server with this ID already exists'
  if (kind === 'stdio') {
    if (!command.trim()) return 'Command is required'
    // A command with spaces is only valid if it is a path. People often paste a whole command line here.
    if (/^[^\s\\/]+\s/.test(command.trim())) return 'Put the arguments in the field below'
    return Object.keys(env).every(key => key.trim()) ? null : 'Environment variable names cannot be empty'
  }
  if (!isWebAddress(url)) return 'Use an HTTP or HTTPS URL'
  return parseHeaders(headers) ? null : 'Headers must be a JSON object with nonempty names and string values'
}

/** Converts the form into the server that is stored. Values that the form doesn't show are kept. */
export function fromMcpServerForm(form: McpServerForm, edited?: McpServer): McpServer | undefined {
  const { args, command, env, headers, id, kind, name, scope, url } = form
  const before = edited?.transport.kind === kind ? edited.transport : {}
  const own =
    kind === 'stdio'
      ? { command, args: args.split('\n').filter(line => line.trim()), env: { ...env } }
      : { url, headers: parseHeaders(headers) ?? {} }
  const projectId = scope.startsWith(PROJECT) ? scope.slice(PROJECT.length) : undefined
  const record = { ...edited, id, name, projectId, transport: { ...before, kind, ...own } }
  return normalizeMcpServers([record])[0]
}
