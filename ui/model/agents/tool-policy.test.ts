/*
 * Checks that presets are recognised by effect, survive a switch with their named entries and are
 * counted fully.
 */
import { expect, test } from 'vitest'
import { agentToolPolicyFromPreset, countEnabledPermissions, presetOfToolPolicy } from './tool-policy.ts'

test('a policy matches a preset if all effective rules are equal', () => {
  const standard = agentToolPolicyFromPreset('standard')
  expect(presetOfToolPolicy({ ...standard, app: { threads: 'ask' } })).toBe('standard')
  // One allowed command is enough to match no preset.
  expect(presetOfToolPolicy({ ...standard, executeAllow: ['git status'] })).toBeNull()
})
test('switching the preset keeps the named servers and groups listed', () => {
  const current = {
    ...agentToolPolicyFromPreset('standard'),
    mcp: { github: 'ask' as const },
    app: { threads: 'off' as const },
  }
  // `github` takes the rule of '*', while `threads` has its own rule in the preset.
  expect(agentToolPolicyFromPreset('read-only', current)).toMatchObject({
    mcp: { github: 'off' },
    app: { threads: 'allow' },
  })
})
test('a preset with full access enables every permission', () => {
  // Four tools, four app groups and two servers make 10.
  expect(countEnabledPermissions(agentToolPolicyFromPreset('full-access'), ['a', 'b'])).toBe(10)
})
