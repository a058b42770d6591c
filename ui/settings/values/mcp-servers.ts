import { hideSecretArguments, hideSecretsInUrl } from '@shared/secret-words.ts'
import type { McpServer, McpTransport } from '@shared/settings/agent-settings.ts'
import { isPlainRecord, trimmedOrAbsent } from '@shared/value-coercers.ts'
import { settingValuesEqual } from '../schema-engine.ts'

/** Reads a record of texts. A missing one counts as empty. Null if any of its values isn't a text. */
function normalizeStringValueMap(raw: unknown): Record<string, string> | null {
  if (raw === undefined) return {}
  if (!isPlainRecord(raw) || !Object.values(raw).every(value => typeof value === 'string')) return null
  return Object.fromEntries(Object.entries(raw)) as Record<string, string>
}
function normalizeMcpTransport(raw: unknown): McpTransport | null {
  if (!isPlainRecord(raw)) return null
  const command = trimmedOrAbsent(raw.command)
  const url = trimmedOrAbsent(raw.url)
  if (raw.kind === 'stdio' && command) {
    const env = normalizeStringValueMap(raw.env)
    const args = raw.args ?? []
    const sound = env && Array.isArray(args) && args.every(arg => typeof arg === 'string')
    return sound ? { ...raw, kind: 'stdio', command, args: [...(args as string[])], env } : null
  }
  const headers = normalizeStringValueMap(raw.headers)
  return raw.kind === 'http' && url && headers ? { ...raw, kind: 'http', url, headers } : null
}

export function normalizeMcpServers(raw: unknown): McpServer[] {
  const kept = new Map<string, McpServer>()
  for (const entry of Array.isArray(raw) ? raw : []) {
    if (!isPlainRecord(entry)) continue
    const { projectId, ...rest } = entry
    const [id, name] = [trimmedOrAbsent(entry.id), trimmedOrAbsent(entry.name)]
    const transport = normalizeMcpTransport(entry.transport)
    // The id "orvo" belongs to the application's own server.
    if (!id || !name || !transport || !/^[a-z0-9-]+$/.test(id) || id === 'orvo' || kept.has(id)) continue
    if (projectId !== undefined && projectId !== null && typeof projectId !== 'string') continue
    const project = trimmedOrAbsent(projectId)
    kept.set(id, { ...rest, id, name, transport, ...(project && { projectId: project }) })
  }
  return [...kept.values()]
}

/** Removes the user name and the password from a URL. */
function withoutLogin(url: string): string {
  if (!URL.canParse(url)) return url
  const parsed = new URL(url)
  if (!parsed.username && !parsed.password) return url
  parsed.username = ''
  parsed.password = ''
  return parsed.href
}

const withoutSecrets = (transport: McpTransport): McpTransport =>
  transport.kind === 'stdio'
    ? { kind: 'stdio', command: transport.command, args: hideSecretArguments(transport.args), env: {} }
    : { kind: 'http', url: hideSecretsInUrl(withoutLogin(transport.url)), headers: {} }

/** Removes secrets before servers are exported. Only known fields are kept, because others may contain tokens. */
export function stripMcpServerSecrets(servers: McpServer[]): McpServer[] {
  return servers.map(({ id, name, projectId, transport }) => ({
    id,
    name,
    ...(projectId && { projectId }),
    transport: withoutSecrets(transport),
  }))
}

/** After an import, restores the secrets of servers that use the same program or URL as in `current`. */
export function restoreMcpServerSecrets(imported: McpServer[], current: McpServer[]): McpServer[] {
  return stripMcpServerSecrets(imported).map(server => {
    const known = current.find(({ id }) => id === server.id)?.transport
    const isSame = known && settingValuesEqual(withoutSecrets(known), server.transport)
    return isSame ? { ...server, transport: known } : server
  })
}
