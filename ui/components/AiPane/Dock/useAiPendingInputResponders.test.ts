import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { useAiPendingInputResponders } from './useAiPendingInputResponders.ts'

const store = vi.hoisted(() => ({ now: {} as Record<string, unknown> }))
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => store.now }))
const add = vi.hoisted(() => vi.fn())
vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => ({ add }) }))

test('a double press dismisses a question or request only once', async () => {
  const dismissQuestion = vi.fn(async () => {})
  const dismissPermission = vi.fn(async () => {})
  const session = { pendingPermissions: [{ requestId: 'r' }], pendingQuestions: [{ requestId: 'q' }] }
  store.now = { state: reactive({ aiSessions: { 'ai:1': session } }), dismissPermission, dismissQuestion }
  const { handleDismissPermission, handleQuestionDismiss } = useAiPendingInputResponders(() => 'ai:1')
  await Promise.all([handleQuestionDismiss(['q']), handleQuestionDismiss(['q'])])
  await Promise.all([handleDismissPermission('r'), handleDismissPermission('r')])
  expect(dismissQuestion.mock.calls).toEqual([['ai:1', 'q']])
  expect(dismissPermission.mock.calls).toEqual([['ai:1', 'r']])
})

test('an answer given while disconnected is sent once afterwards, to the thread that asked', async () => {
  const state = reactive({
    backendHealth: { status: 'restarting' },
    aiSessions: { 'ai:1': { threadId: '1', pendingPermissions: [{ requestId: 'r' }] } },
  })
  const lost = Object.assign(new Error('lost'), { remoteTransport: true })
  const respondPermission = vi.fn(async () => {}).mockRejectedValueOnce(lost)
  const refreshAiSessionThread = vi.fn(async () => {})
  store.now = { state, respondPermission, refreshAiSessionThread }
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let shown = 'ai:1'
  const { handlePermissionResponse, isAnswered } = useAiPendingInputResponders(() => shown)

  const answer = handlePermissionResponse('allow', 'r')
  await new Promise(resolve => setTimeout(resolve))
  shown = 'ai:2'
  expect(isAnswered('r')).toBe(true)
  expect(respondPermission).toHaveBeenCalledOnce()
  state.backendHealth.status = 'ready'
  await answer
  expect(refreshAiSessionThread).toHaveBeenCalledWith('1')
  expect(respondPermission.mock.calls).toEqual(Array(2).fill(['ai:1', 'allow', 'r']))
  expect(add).not.toHaveBeenCalled()
})
