/*
 * Checks which mode `toCodexMode` derives from a person's settings, with one row per case.
 */
import { expect, test } from 'vitest'
import { toCodexMode } from './own-settings.ts'

// An empty object gives the default, but null gives the strictest mode. `careful` has no leading
// colon, so it counts as the person's own profile.
test.each([
  ['nothing', {}, 'workspace-write'],
  ['to read only', { sandbox_mode: 'read-only' }, 'read-only'],
  ['to ask about every command', { approval_policy: 'untrusted' }, 'read-only'],
  ['to do everything', { sandbox_mode: 'danger-full-access' }, 'agent-full-access'],
  ['to have a model judge', { approvals_reviewer: 'auto_review' }, 'agent'],
  ['permissions of their own', { default_permissions: 'careful' }, undefined],
  ['something that could not be read', null, 'read-only'],
])(
  "if the person's settings tell Codex %s, its adapter starts in the matching mode",
  (_, settings, expected) => {
    expect(toCodexMode(settings)).toBe(expected)
  },
)
