import type { AgentScope } from '../agents/agent-definition.ts'
import type { Command } from './define.ts'

/** A folder with instructions for a kind of work, which agents read when they need them. */
export interface Skill {
  name: string
  description: string
  dir: string
  skillMdPath: string
  source: AgentScope
  readOnly: boolean
}
export interface NewSkill {
  scope: AgentScope
  name: string
  description: string
  body: string
}

export type McpStatus =
  | { kind: 'connected'; toolCount: number; serverName: string; version: string }
  | { kind: 'needsAuth' }
  | { kind: 'error'; message: string }
export interface McpStatusRecord {
  status: McpStatus
  checkedAtMs: number
  /** Whether the person is signed in. */
  authenticated: boolean
}
export type McpStatuses = Record<string, McpStatusRecord>

/** Commands for skills and for the tools of MCP servers. */
export interface AgentToolCommands {
  list_skills: Command<null, Skill[]>
  read_skill: Command<{ path: string }, string>
  /** Fails if a skill with that name exists. */
  save_skill: Command<NewSkill, Skill>
  delete_skill: Command<{ path: string }, null>

  get_mcp_statuses: Command<null, McpStatuses>
  /** Returns when all servers have answered or timed out. */
  probe_mcp_servers: Command<{ ids: string[] }, McpStatuses>
  /** Returns when the person has signed in. */
  start_mcp_oauth: Command<{ serverId: string }, null>
  cancel_mcp_oauth: Command<{ serverId: string }, null>
  sign_out_mcp_server: Command<{ serverId: string }, null>
}
export interface AgentToolEvents {
  'skills:changed': null
  /** Contains only servers whose status changed. */
  'mcp-status:changed': McpStatuses
}
