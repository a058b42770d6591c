/*
 * Tells which agents may use an MCP server, and describes a server in one line with secrets
 * hidden.
 */
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { permissionLevel } from '@shared/agents/tool-rules.ts'
import { hideSecretArguments, hideSecretsInUrl } from '@shared/secret-words.ts'
import type { McpServer } from '@shared/settings/agent-settings.ts'

export function agentsUsingMcpServer(
  { id, projectId }: McpServer,
  agents: readonly AgentDefinition[],
): AgentDefinition[] {
  // A project's server matches only agents of that project, so global agents are left out.
  // Disabled agents are included, because their rules still name the server.
  return agents.filter(
    ({ scope, source, tools }) =>
      source !== 'builtin' &&
      (!projectId || (scope.kind === 'project' && scope.projectId === projectId)) &&
      permissionLevel(tools.mcp, id) !== 'off',
  )
}
export function summarizeMcpServer({ transport }: McpServer): string {
  if (transport.kind === 'http') return hideSecretsInUrl(transport.url)
  return [transport.command, ...hideSecretArguments(transport.args)].join(' ')
}
