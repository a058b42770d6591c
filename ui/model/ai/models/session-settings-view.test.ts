/*
 * Checks which reasoning level is shown and stored, both with a thought level reported by the
 * agent and with no options.
 */
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import { expect, test } from 'vitest'
import { effectiveEffort, effortOverride } from './session-settings-view.ts'

/**
 * There is no `defaultValue`, so `effortOverride` compares with `currentValue`: 'high' differs
 * from 'medium' and is stored as it is.
 */
const CODEX = [{ id: 'effort', category: 'thought_level', currentValue: 'medium' }] as AgentConfigOption[]

test.each<[string, AgentConfigOption[], string | null, string | null]>([
  ['an agent that has named its own', CODEX, 'medium', 'high'],
  ["an agent that hasn't started yet", [], null, 'high'],
])(
  'without a chosen effort, that of %s is shown, and "High" is stored when it is chosen',
  (_, options, shown, stored) => {
    expect(effectiveEffort(null, options)).toBe(shown)
    expect(effortOverride('high', options)).toBe(stored)
  },
)
