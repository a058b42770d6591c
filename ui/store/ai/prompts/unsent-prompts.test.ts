/*
 * Checks that an unsent prompt is put in front of the draft in its thread's composer, using a
 * store with one session and a mocked update.
 */
import { createAiSession } from '@shared/ai/create-session.ts'
import { expect, test, vi } from 'vitest'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { returnUnsent } from './unsent-prompts.ts'

test('an unsent prompt returns to the composer before text that was written since', () => {
  const session: PageAiSession = {
    ...createAiSession('scripted', '/code', 'New thread', 't1'),
    composer: { text: 'And then', document: null, attachments: [] },
  }
  const updateAiSessionComposer = vi.fn<(key: string, change: object) => void>()
  const store = { state: { aiSessions: { 'ai:t1': session } }, updateAiSessionComposer }
  returnUnsent(store, 'ai:t1', { text: 'Fix it', document: null, attachments: [] })
  // A line break joins the two texts. `toMatchObject` ignores the other fields of the change.
  expect(updateAiSessionComposer.mock.lastCall).toMatchObject(['ai:t1', { text: 'Fix it\nAnd then' }])
})
