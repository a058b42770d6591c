import { expect, test } from 'vitest'
import { agentToolPolicyFromPreset, countEnabledPermissions, presetOfToolPolicy } from './tool-policy.ts'

test('a policy is a preset when it comes to the same', () => {
  const standard = agentToolPolicyFromPreset('standard')
  expect(presetOfToolPolicy({ ...standard, app: { threads: 'ask' } })).toBe('standard')
  expect(presetOfToolPolicy({ ...standard, executeAllow: ['git status'] })).toBeNull()
})
test('what was named stays listed under another preset', () => {
  const current = {
    ...agentToolPolicyFromPreset('standard'),
    mcp: { github: 'ask' as const },
    app: { threads: 'off' as const },
  }
  expect(agentToolPolicyFromPreset('read-only', current)).toMatchObject({
    mcp: { github: 'off' },
    app: { threads: 'allow' },
  })
})
test('counts what an agent may do', () => {
  expect(countEnabledPermissions(agentToolPolicyFromPreset('full-access'), ['a', 'b'])).toBe(10)
})
