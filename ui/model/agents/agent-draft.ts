/*
 * Prepares agent definitions for display. One function reads the draft in a tool's output, and the
 * others turn the tool rules and the calling settings of a definition into short labels.
 */
import type { AgentDefinition, AgentToolRule } from '@shared/agents/agent-definition.ts'
import { isRecord, textOf } from '../ai/tool-values.ts'

export interface AgentDraft {
  definition: AgentDefinition | null
  tryTarget: string
  callerThreadId: string
  savedIn: string
}
/**
 * Only an output that isn't a record gives null. A definition that isn't a record becomes null on
 * its own, and the texts are still returned. The fields inside the definition aren't checked,
 * because the cast does nothing at run time.
 */
export function readAgentDraft(output: unknown): AgentDraft | null {
  if (!isRecord(output)) return null
  const { callerThreadId, definition, savedIn, tryTarget } = output
  return {
    definition: isRecord(definition) ? (definition as unknown as AgentDefinition) : null,
    tryTarget: textOf(tryTarget),
    callerThreadId: textOf(callerThreadId),
    savedIn: textOf(savedIn),
  }
}

export interface ToolRuleChip {
  label: string
  rule: AgentToolRule
}
/**
 * Lists the four general rules first, then the allowed commands, then the named rules of apps, MCP
 * servers and agents. Entries without a rule are dropped at the end.
 */
export function toolRuleChips({ tools }: Pick<AgentDefinition, 'tools'>): ToolRuleChip[] {
  const { agents, app, edit, execute, executeAllow, mcp, read, web } = tools
  // A missing group counts as empty. The group name goes into the label, so an app and an agent of
  // the same name stay distinct.
  const named = (lead: string, rules: Record<string, AgentToolRule> | undefined) =>
    Object.entries(rules ?? {}).map(([name, rule]) => ({ label: `${lead}: ${name}`, rule }))
  return [
    { label: 'Read files', rule: read },
    { label: 'Edit files', rule: edit },
    { label: 'Execute', rule: execute },
    { label: 'Web', rule: web },
    ...(executeAllow ?? []).map(label => ({ label, rule: execute === 'off' ? 'off' : 'allow' }) as const),
    ...named('App', app),
    ...named('MCP', mcp),
    ...named('Agent', agents),
  ].filter(({ rule }) => !!rule)
}

export function callingSummary({ calling }: Partial<Pick<AgentDefinition, 'calling'>>): string {
  if (!calling) return ''
  const { askFirst, callableBy, callers, mention } = calling
  // All three texts are built before one is picked, so callers must be an array even when
  // callableBy isn't "picked".
  const who = {
    none: 'agents cannot call',
    picked: `callers: ${callers.map(handle => `@${handle}`).join(', ')}`,
    any: 'all agents may call',
  }[callableBy]
  const asks = askFirst && callableBy !== 'none' ? 'agents ask you first' : ''
  return [mention ? 'In the @ menu' : 'Hidden from @ menu', who, asks].filter(Boolean).join(' · ')
}
