/*
 * Checks when a new keyboard shortcut needs the person's confirmation, and which words the
 * question then contains; null in the last column stands for no question.
 */
import { expect, test } from 'vitest'
import { offerCommands } from '@/settings/offered.ts'
import { createAppState } from '@/store/app/state.ts'
import type { ClientToolContext } from '@/store/assistant/client-tool-context.ts'
import { shortcutTools } from './shortcuts.ts'

test.each([
  ['cycleAiPermissionMode', 'E', 'perhaps also while you write'],
  ['cycleAiPermissionMode', 'Ctrl+E', 'does this from now on'],
  ['runCurrentPane', 'Ctrl+V', 'does this from now on'],
  ['toggleExplorer', 'Shift+E', 'perhaps also while you write'],
  ['toggleExplorer', 'Ctrl+Shift+E', null],
  ['cycleAiPermissionMode', '', null],
])('the shortcut of %s becomes "%s", with the question: %s', (id, binding, question) => {
  offerCommands([id])
  const context = { runner: { state: createAppState() } } as unknown as ClientToolContext
  const asked = shortcutTools.set_keyboard_shortcut.describeConfirmation({ action_id: id, binding }, context)
  // For a row with null this compares with an empty string, which any text contains, so only the
  // next check decides there.
  expect(asked?.summary ?? '').toContain(question ?? '')
  expect(asked !== null).toBe(question !== null)
})
