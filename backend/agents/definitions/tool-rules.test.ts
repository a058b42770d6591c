/*
 * Checks which rule answers a permission request, from the kind of tool, its title, its command
 * and the name of an own tool. The tests share one policy and a helper that builds requests, and
 * they spread the policy into variants where rules have to compete. The last test covers
 * effectiveTools, which limits the policy itself before any request is made.
 */
import { usualAgentRun, usualAgentTools } from '@shared/agents/agent-defaults.ts'
import { expect, test } from 'vitest'
import { effectiveTools } from '@shared/agents/tool-rules.ts'
import { findToolRule } from './tool-rules.ts'

/**
 * The stars are "off" here, so an "allow" in a result has to come from a more specific rule and
 * not from the fallback.
 */
const tools = {
  ...usualAgentTools(),
  executeAllow: ['git status'],
  app: { '*': 'off', threads: 'allow' } as const,
  mcp: { shelf: 'allow', '*': 'off' } as const,
}
/**
 * Builds only the fields that findToolRule reads. Without a command, the raw input is "{}".
 */
const ask = (toolKind: string, toolTitle: string, command?: string) =>
  ({ toolKind, toolTitle, detail: { rawInput: JSON.stringify({ command }) } }) as Parameters<
    typeof findToolRule
  >[1]

// "git status --short" continues the allowed prefix after a space, but "git statusx" doesn't. A
// semicolon or line break could start a second command, so the prefix no longer counts.
test.each([
  ['execute', 'git status --short', 'allow'],
  ['execute', 'git status; rm -rf .', 'ask'],
  ['execute', 'git status\nrm -rf .', 'ask'],
  ['execute', 'git statusx', 'ask'],
])('%s “%s” is answered by “%s”', (kind, command, rule) => {
  expect(findToolRule(tools, ask(kind, command, command))).toBe(rule)
})

// The kind "other" belongs to no built-in tool, so the title alone decides. "mcp__other__search"
// has no rule of its own and gets the one for "*".
test.each([
  ['mcp__shelf__search', 'allow'],
  ['shelf_search', 'allow'],
  ['search (shelf MCP Server)', 'allow'],
  ['mcp__other__search', 'off'],
  // The title begins like a server's name, but isn't one.
  ['shelf the books and delete the rest', 'ask'],
])('a tool that calls itself “%s” is answered by “%s”', (title, rule) => {
  expect(findToolRule(tools, ask('other', title))).toBe(rule)
})

test("the app's own tools follow the rule of their group, and tools that only talk to the person are always allowed", () => {
  const rules = ['list_threads', 'write_task', 'get_git_status', 'open_pane', 'notify_user'].map(name =>
    findToolRule(tools, ask('other', name), name),
  )
  // Only "list_threads" is in the allowed group. "notify_user" belongs to no group, so the "off"
  // for all others doesn't reach it.
  expect(rules).toEqual(['allow', 'off', 'off', 'off', 'allow'])
})

test('a tool that falls under two rules follows the stricter one', () => {
  const free = { ...tools, app: { '*': 'allow' }, execute: 'ask', mcp: { shelf: 'ask' } } as const
  const without = { ...free, execute: 'off' } as const
  // The app's rules allow this tool, but it runs commands, and the agent may run none.
  expect(findToolRule(without, ask('other', 'run_script'), 'run_script')).toBe('off')
  // The kind "search" counts as reading, but the full name in the title brings in the server's
  // rule too.
  expect(findToolRule(free, ask('search', 'mcp__shelf__delete_all'))).toBe('ask')
  // The path begins with a server's name, but reading it is still reading a file.
  expect(findToolRule({ ...free, read: 'allow' }, ask('read', 'shelf/notes'))).toBe('allow')
  // Every object has something called "constructor", but it is no rule.
  expect(findToolRule({ ...free, mcp: { '*': 'off' } }, ask('other', 'mcp__constructor__go'))).toBe('off')
})

test('an agent that only reads can’t change files, whatever its other settings are', () => {
  const all = { ...tools, edit: 'allow', execute: 'allow' } as const
  const run = { ...usualAgentRun(), worksIn: 'readonly' } as const
  // Changing files is turned off, while commands drop from "allow" to "ask".
  expect(effectiveTools({ run, tools: all })).toMatchObject({ edit: 'off', execute: 'ask' })
})
