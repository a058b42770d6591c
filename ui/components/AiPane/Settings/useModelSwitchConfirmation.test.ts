/*
 * Checks that the first choice of another agent's model isn't confirmed, and that the hint then
 * names the agent and the running command.
 */
import { expect, test } from 'vitest'
import type { ModelPaletteItem } from '@/model/ai/models/model-palette.ts'
import { useModelSwitchConfirmation } from './useModelSwitchConfirmation.ts'

test('who hands a thread to another agent is told which commands that ends', () => {
  const item = { id: 'codex', kind: 'model', row: { agentId: 'codex-acp' } } as unknown as ModelPaletteItem
  const { hint, isConfirmed } = useModelSwitchConfirmation({
    activeItem: () => item,
    agentName: () => 'Codex',
    currentAgentId: () => 'claude-acp',
    hasHistory: () => true,
    isBusy: () => false,
    running: () => ['npm run dev'],
  })
  // Has to come before the hint is read, since this call makes the row await its confirmation.
  expect(isConfirmed(item)).toBe(false)
  expect(hint.value).toMatch(/switch to Codex.*This ends “npm run dev”\.$/)
})
