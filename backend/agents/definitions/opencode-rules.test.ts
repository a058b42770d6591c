import { usualAgentTools } from '@shared/agents/agent-defaults.ts'
import { expect, test } from 'vitest'
import { rulesForOpenCode } from './opencode-rules.ts'

test("OpenCode follows the stricter of a custom agent's rules and the person's own settings", () => {
  const settings = {
    permission: { bash: { '*': 'allow', 'rm *': 'deny' }, read: { '*.key': 'deny' } },
    agent: { build: { permission: { bash: { 'git *': 'allow' } } }, plain: {} },
  } as const
  const rules = { ...usualAgentTools(), edit: 'off', web: 'allow', mcp: { shelf: 'allow' } } as const
  const { OPENCODE_CONFIG_CONTENT: agents, OPENCODE_PERMISSION: all } = rulesForOpenCode(
    rules,
    [{ name: 'shelf' }, { name: 'other' }],
    settings,
  )
  // OpenCode applies the last matching name. A name such as "edi?" isn't in the person's settings, so it is added after all of
  // theirs.
  const expected = { 'edi?': 'deny', 'bas?': { '*': 'ask', 'rm *': 'deny' }, 'other_*': 'ask' }
  expect(JSON.parse(all!)).toEqual(expected)
  const bash = { ...expected['bas?'], 'git *': 'ask' }
  expect(JSON.parse(agents!)).toEqual({ agent: { build: { permission: { ...expected, 'bas?': bash } } } })
})
