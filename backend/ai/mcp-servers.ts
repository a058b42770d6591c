import type { McpServer } from '@agentclientprotocol/sdk'
import type { McpServer as McpServerSetting } from '@shared/settings/agent-settings.ts'

const toPairs = (map: Record<string, string>) => Object.entries(map).map(([name, value]) => ({ name, value }))

/** The tool servers that the person set up for a project or for all, as agents take them. */
export function toMcpServers(
  servers: readonly McpServerSetting[],
  projectId: string | undefined,
): McpServer[] {
  return servers
    .filter(server => !server.projectId || server.projectId === projectId)
    .map(({ name, transport }) =>
      transport.kind === 'http'
        ? { type: 'http', name, url: transport.url, headers: toPairs(transport.headers) }
        : { name, command: transport.command, args: transport.args, env: toPairs(transport.env) },
    )
}
