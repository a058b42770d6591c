/*
 * Gives each test a new `FakeBackend` with answers for one thread and a started store, and removes
 * mocks and stubbed globals afterwards. `backend` and `store` are live bindings that `beforeEach`
 * assigns, so read them inside tests, not while a module loads. The helpers build views and turns
 * for the backend to send, and read back the session and the prompts that were sent.
 */
import type { AiSessionView, AiTurn } from '@shared/ai/session-records.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import { afterEach, beforeEach, vi } from 'vitest'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { FakeBackend } from '../../app/fake-adapter.ts'
import type { Velmora } from '../../store-slices.ts'

// Each test in a file that imports this has a page, and a backend with one thread.

export let backend: FakeBackend
export let store: Velmora
export const KEY = 'ai:t1'

export const viewOf = (fields: Partial<AiSessionView> = {}): AiSessionView => ({
  ...createSessionView(createAiSession('scripted', '/code/shop', 'New thread', 't1')),
  revision: 1,
  ...fields,
})
export const turn = (id: string, role: AiTurn['role'], text: string): AiTurn => ({
  id,
  role,
  streaming: false,
  items: [{ kind: 'text', segment: { id: `seg-${id}`, text, streaming: false } }],
})
/**
 * Looks the session up at each call. Before one is stored the result is undefined, in spite of the
 * type.
 */
export const session = (): PageAiSession => store.state.aiSessions[KEY]!
export const sentPrompts = (): { prompt: string; queuePolicy?: string }[] =>
  backend.calls
    .filter(([name]) => name === 'send_ai_session_prompt')
    .map(([, payload]) => (payload as { request: { prompt: string; queuePolicy?: string } }).request)

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  backend = new FakeBackend()
  Object.assign(backend.answers, {
    ensure_ai_session_view: () => viewOf(),
    // Differs from the view of `ensure_ai_session_view` in revision and turns, so a test can tell
    // which of the two was applied.
    get_ai_session_view: () => viewOf({ revision: 20, turns: [turn('a', 'assistant', 'whole')] }),
    send_ai_session_prompt: () => viewOf({ revision: 2, status: 'submitted' }),
    prepare_ai_title_generation: () => null,
    broadcast_ai_prompt_state: () => null,
    update_ai_pending_question_answers: () => null,
  })
  store = await backend.openPage()
  await store.init()
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})
