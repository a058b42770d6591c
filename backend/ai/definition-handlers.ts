/*
 * Answers commands about custom agents by passing them on to the agents' store and their runs.
 * Commands that alter a definition go through `changed`, which also announces the change; those
 * that start or retry a run wait for it to be accepted and return null.
 */
import type { AgentDefinitions } from '../agents/agent-definitions.ts'
import type { Backend, Handlers } from '../service.ts'
import type { AgentRuns } from './agent-runs.ts'

/** Custom agents and their runs. */
export function createDefinitionHandlers(
  backend: Backend,
  definitions: AgentDefinitions,
  runs: AgentRuns,
): Handlers {
  const changed = <T>(result: T): T => {
    // Emits only after the current call has finished, so the handler returns its result first. If
    // the store throws, `changed` isn't reached and nothing is announced.
    setImmediate(() => backend.emit('agent-definitions:changed', {}))
    return result
  }
  return {
    list_agent_definitions: () => definitions.list(),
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
      definitions.importClaude(paths, scope)
      return changed(null)
    },
    async start_agent_run({ threadId, agentId, brief }) {
      await runs.start(threadId, agentId, brief)
      return null
    },
    async retry_agent_run({ threadId, runId }) {
      await runs.retry(threadId, runId)
      return null
    },
    list_agent_runs: ({ agentId, limit }) => runs.list(agentId, limit),
    // Monitors are set by agents, which have no tool for it yet.
    list_monitors: () => [],
    cancel_monitor() {
      throw new Error('This monitor no longer exists.')
    },
  }
}
