import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { useCommitMessageDraft } from './useCommitMessageDraft.ts'

const git = reactive({ commitMessageDrafts: {} as Record<string, string> })
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => ({ state: { git } }) }))

test('messages that wait for their commits leave the field, and come back in their order if refused', () => {
  const { message, send } = useCommitMessageDraft(() => ({ projectId: 'shop', worktreePath: null }))
  const settle = ['Cart', 'Price', 'Rug'].map(text => {
    message.value = text
    const end = send()
    expect(message.value).toBe('')
    return end
  })
  message.value = 'La'
  settle[0]!(true)
  expect(git.commitMessageDrafts['shop']).toBe('Price\n\nRug\n\nLa')
  settle[1]!(false)
  expect(message.value).toBe('Price\n\nLa')
  message.value += 'mp'
  settle[2]!(false)
  expect(message.value).toBe('Price\n\nRug\n\nLamp')

  // Another device has written one in its place.
  message.value = 'Mug'
  const end = send()
  git.commitMessageDrafts['shop'] = 'Desk'
  end(true)
  expect(message.value).toBe('Desk')
})
