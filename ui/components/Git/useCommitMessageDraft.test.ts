/*
 * Runs the commit message draft against a small reactive git state and a mocked keepText that
 * records its texts. The first test queues several commits and settles them one by one; the second
 * settles commits whose worktree may be gone.
 */
import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { useCommitMessageDraft } from './useCommitMessageDraft.ts'

const git = reactive({
  commitMessageDrafts: {} as Record<string, string>,
  linkedWorktrees: {} as Record<string, { path: string }[]>,
})
const kept: string[] = []
vi.mock('@/store/app/kept-texts.ts', () => ({ keepText: (_: unknown, text: string) => kept.push(text) }))
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => ({ state: { git } }) }))

test('messages of queued commits leave the field, and return in order if the commits fail', () => {
  const { message, send } = useCommitMessageDraft(() => ({ projectId: 'shop', worktreePath: null }))
  const settle = ['Cart', 'Price', 'Rug'].map(text => {
    message.value = text
    const end = send()
    expect(message.value).toBe('')
    return end
  })
  message.value = 'La'
  // 'Cart' succeeded and is dropped. The stored draft still holds the two pending messages above
  // 'La', although the field shows only 'La'.
  settle[0]!(true)
  expect(git.commitMessageDrafts['shop']).toBe('Price\n\nRug\n\nLa')
  settle[1]!(false)
  expect(message.value).toBe('Price\n\nLa')
  message.value += 'mp'
  // 'Rug' goes below the refused 'Price' and above the typed text, so the edit from 'La' to 'Lamp'
  // survives.
  settle[2]!(false)
  expect(message.value).toBe('Price\n\nRug\n\nLamp')

  // If another device replaces the draft during a commit, its text stays.
  message.value = 'Mug'
  const end = send()
  git.commitMessageDrafts['shop'] = 'Desk'
  end(true)
  expect(message.value).toBe('Desk')
})

test('the message of a failed commit is kept if its worktree is gone', () => {
  const { message, send } = useCommitMessageDraft(() => ({ projectId: 'shop', worktreePath: '/fix' }))
  const commit = (isDone: boolean, left: { path: string }[]) => {
    message.value = 'Mend the door'
    const end = send()
    git.linkedWorktrees['shop'] = left
    end(isDone)
    // Empties the record, so each call returns only the texts that its own commit kept.
    return kept.splice(0)
  }
  expect([commit(true, []), commit(false, [{ path: '/fix' }]), commit(false, [])]).toEqual([
    [],
    [],
    ['Mend the door'],
  ])
})
