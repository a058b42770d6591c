/*
 * Answers commands about custom agents, their runs and their monitors. The same event, sent by
 * `tell`, announces changes made by a command and those that the folder watch notices. The watch
 * learns its folders when the agents are listed, so a page has to list them before edits made
 * outside these commands can reach it.
 */
import { basename } from 'node:path'
import { agentHandleFromName } from '@shared/agents/agent-handle.ts'
import { withoutTrust } from '@shared/agents/tool-rules.ts'
import { type AgentDefinitions, parseDefinition } from '../../agents/definitions/agent-definitions.ts'
import { detectClaudeAgents, importClaudeAgents } from '../../agents/definitions/claude-agents.ts'
import type { Backend, Handlers } from '../../service.ts'
import { FolderWatch } from '../../watch-folders.ts'
import type { AgentRuns } from '../agent-runs.ts'
import type { Monitors } from '../monitors/monitors.ts'

export function createDefinitionHandlers(
  backend: Backend,
  definitions: AgentDefinitions,
  runs: AgentRuns,
  monitors: Monitors,
): Handlers {
  const tell = () => backend.emit('agent-definitions:changed', {})
  const changed = <T>(result: T): T => {
    // The event waits until the handler has returned. An edit that throws never gets here, so it
    // announces nothing.
    setImmediate(tell)
    return result
  }
  const watch = new FolderWatch(tell)
  return {
    list_agent_definitions() {
      // Passes the folders anew with each listing, because the set can differ from the one at the
      // last listing.
      watch.follow(definitions.listFolders())
      return definitions.list()
    },
    parse_agent_markdown({ text, path }) {
      // Parses the text as a global agent's, whatever folder it came from, and drops the path and
      // version, so that the result isn't tied to that file. A handle that yields nothing usable
      // is replaced by one made from the name.
      const { path: _, version: __, ...agent } = parseDefinition(text, basename(path), { kind: 'global' })
      return {
        ...agent,
        id: '',
        // Removes the tools that the file allows without asking. The page saves an opened file at once, before the person has
        // read it.
        tools: withoutTrust(agent.tools),
        handle: agentHandleFromName(agent.handle) || agentHandleFromName(agent.name),
      }
    },
    detect_claude_agents: () => detectClaudeAgents(definitions),
    save_agent_definition: ({ definition }) => changed(definitions.save(definition)),
    delete_agent_definition({ id }) {
      definitions.delete(id)
      return changed(null)
    },
    set_agent_enabled({ id, enabled }) {
      definitions.setEnabled(id, enabled)
      return changed(null)
    },
    import_claude_agents({ paths, scope }) {
      try {
        importClaudeAgents(definitions, paths, scope)
        return null
      } finally {
        // Announced even if the import throws, unlike with `changed`, because some of the paths
        // may have been imported by then.
        setImmediate(tell)
      }
    },
    async start_agent_run({ threadId, agentId, brief, budgetOverride }) {
      await runs.start(threadId, agentId, brief, { by: 'user', isPaid: budgetOverride })
      return null
    },
    async retry_agent_run({ threadId, runId, budgetOverride }) {
      await runs.retry(threadId, runId, budgetOverride)
      return null
    },
    list_agent_runs: ({ agentId, limit }) => runs.list(agentId, limit),
    list_monitors: () => monitors.list(),
    cancel_monitor({ id }) {
      monitors.cancel(id)
      return null
    },
  }
}
