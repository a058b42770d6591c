import type { AgentDefinition, AgentLoadIssue, AgentScope } from '../agents/agent-definition.ts'
import type { AiMonitor } from '../ai/monitors.ts'
import type { AiSessionHistoryEntry } from '../ai/thread-summary.ts'
import type { AgentRunOutcome } from '../ai/thread-work.ts'
import type { Command } from './define.ts'

/** A run of a custom agent, by whom it was called. */
export type AgentRunHistoryEntry = AiSessionHistoryEntry & {
  caller?: { threadId: string; title?: string; by?: string }
  outcome?: AgentRunOutcome
}

/** Custom agents, their runs, and the monitors that wake threads. */
export interface AgentDefinitionCommands {
  list_agent_definitions: Command<null, { agents: AgentDefinition[]; issues: AgentLoadIssue[] }>
  /** An empty id makes a new agent. */
  save_agent_definition: Command<{ definition: AgentDefinition }, AgentDefinition>
  delete_agent_definition: Command<{ id: string }, null>
  set_agent_enabled: Command<{ id: string; enabled: boolean }, null>
  /** Agent files of another tool that lie where it keeps them. */
  detect_claude_agents: Command<null, { path: string; scope: AgentScope; alreadyImported: boolean }[]>
  /** Reads an agent out of a text and keeps nothing; of the path only the name is used. */
  parse_agent_markdown: Command<{ text: string; path: string }, AgentDefinition>
  import_claude_agents: Command<{ paths: string[]; scope: AgentScope }, null>
  start_agent_run: Command<{ threadId: string; agentId: string; brief: string; budgetOverride?: true }, null>
  /** A new run in place of one that didn't succeed. */
  retry_agent_run: Command<{ threadId: string; runId: string; budgetOverride?: true }, null>
  /** The newest first. */
  list_agent_runs: Command<{ agentId: string; limit: number }, AgentRunHistoryEntry[] | null>
  list_monitors: Command<null, AiMonitor[]>
  cancel_monitor: Command<{ id: string }, null>
}
export interface AgentDefinitionEvents {
  /** Also when a file of an agent changed by itself. */
  'agent-definitions:changed': Record<string, never>
  'monitors:changed': { monitors: AiMonitor[] }
}
