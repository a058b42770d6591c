import type { AgentSummary } from '../ai/turn-origins.ts'

/** Whether an agent may do something: without asking, after asking, or not at all. */
export type AgentToolRule = 'allow' | 'ask' | 'off'
/** Rights of an agent. In the three maps, "*" applies to all keys that aren't listed. */
export interface AgentToolPolicy {
  read: AgentToolRule
  edit: AgentToolRule
  execute: AgentToolRule
  web: AgentToolRule
  /** Prefixes of commands that run without asking. */
  executeAllow: string[]
  app: Record<string, AgentToolRule>
  mcp: Record<string, AgentToolRule>
  agents: Record<string, AgentToolRule>
}
export type AgentScope = { kind: 'global' } | { kind: 'project'; projectId: string }

/** A custom agent, which people mention by its handle and other agents can call. */
export interface AgentDefinition extends AgentSummary {
  scope: AgentScope
  description: string
  /** Whether the instructions are added to the runtime's own prompt or replace it. */
  promptMode: 'append' | 'replace'
  instructions: string
  skills: string[]
  /** Whether the runtime also loads the skills that it finds itself. */
  runtimeSkills: boolean
  tools: AgentToolPolicy
  calling: {
    mention: boolean
    onMention: 'beside' | 'thread'
    callableBy: 'any' | 'picked' | 'none'
    callers: string[]
    askFirst: boolean
    whenToCall: string
  }
  run: {
    worksIn: 'caller' | 'worktree' | 'readonly'
    report: 'summary' | 'transcript'
    maxParallel: number
    timeoutMinutes: number
  }
  enabled: boolean
  /** "builtin" for agents that can't be edited. */
  source: string
  extraFrontmatter: Record<string, unknown>
  runtime?: string
  model?: string
  effort?: string
  speed?: string
  account?: string
  path?: string
  /** Hash of the file's content when it was read. */
  version?: string
  /** The file came with a project's code and was never saved here. Whatever it allows the agent needs the person's consent. */
  foreign?: boolean
}
/** A file that contains no valid agent. */
export interface AgentLoadIssue {
  path: string
  message: string
}
