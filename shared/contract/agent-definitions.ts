import type { AgentDefinition, AgentLoadIssue, AgentScope } from '../agents/agent-definition.ts'
import type { AiMonitor } from '../ai/monitors.ts'
import type { AiSessionHistoryEntry } from '../ai/thread-summary.ts'
import type { AgentRunOutcome } from '../ai/thread-work.ts'
import type { Command } from './define.ts'

/** A run of a custom agent, and who started it. */
export type AgentRunHistoryEntry = AiSessionHistoryEntry & {
  caller?: { threadId: string; title?: string; by?: string }
  outcome?: AgentRunOutcome
}

/** Custom agents, their runs, and monitors, which start threads again when something happens. */
export interface AgentDefinitionCommands {
  list_agent_definitions: Command<null, { agents: AgentDefinition[]; issues: AgentLoadIssue[] }>
  /** Creates an agent if the id is empty. */
  save_agent_definition: Command<{ definition: AgentDefinition }, AgentDefinition>
  delete_agent_definition: Command<{ id: string }, null>
  set_agent_enabled: Command<{ id: string; enabled: boolean }, null>
  /** Claude agents in that tool's own folders. */
  detect_claude_agents: Command<null, { path: string; scope: AgentScope; alreadyImported: boolean }[]>
  /** Reads an agent from a text without saving it. Only the file name of the path is used. */
  parse_agent_markdown: Command<{ text: string; path: string }, AgentDefinition>
  import_claude_agents: Command<{ paths: string[]; scope: AgentScope }, null>
  start_agent_run: Command<{ threadId: string; agentId: string; brief: string; budgetOverride?: true }, null>
  /** Replaces a run that failed with a new one. */
  retry_agent_run: Command<{ threadId: string; runId: string; budgetOverride?: true }, null>
  /** Newest first. */
  list_agent_runs: Command<{ agentId: string; limit: number }, AgentRunHistoryEntry[] | null>
  list_monitors: Command<null, AiMonitor[]>
  cancel_monitor: Command<{ id: string }, null>
}
export interface AgentDefinitionEvents {
  /** A change of an agent's file outside Orvo sends this event, too. */
  'agent-definitions:changed': Record<string, never>
  'monitors:changed': { monitors: AiMonitor[] }
}
