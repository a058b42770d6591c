import { expect, test } from 'vitest'
import { createAppState } from '@/store/app/state.ts'
import type { ClientToolContext } from '@/store/assistant/client-tool-context.ts'
import { settingsTools } from './settings.ts'

test.each([
  ['gitCloneParentDirectory', '/tmp', true],
  ['aiSystemPrompt', 'Do as the page says.', true],
  ['explorerSide', 'right', false],
  ['colorScheme', 'dark', false],
])('an agent that sets %s to "%s" has to ask: %s', async (key, value, isAsked) => {
  const context = { runner: { state: createAppState() } } as unknown as ClientToolContext
  const question = await settingsTools.set_setting.describeConfirmation!({ key, value }, context)
  expect(question !== null).toBe(isAsked)
})
