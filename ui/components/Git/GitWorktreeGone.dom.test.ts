import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { linkedWorktreeKey } from '@/model/git/state.ts'
import GitWorktreeGone from './GitWorktreeGone.vue'

const copyText = vi.hoisted(() => vi.fn<(text: string) => Promise<boolean>>(async () => true))
vi.mock('@/platform/clipboard.ts', () => ({ copyText }))
const listed = reactive([{ path: '/trees/fix', prunable: true }])
const commitMessageDrafts = { [linkedWorktreeKey('shop', '/trees/fix')]: 'Round the total' }
vi.mock('@/store/useVelmora.ts', () => ({
  useVelmora: () => ({ state: { git: { commitMessageDrafts } }, getGitLinkedWorktrees: () => listed }),
}))

test('the message for a worktree whose folder was deleted can be copied while git still lists it', async () => {
  const page = mount(GitWorktreeGone, { props: { projectId: 'shop', path: '/trees/fix' } })
  await page.get('button').trigger('click')
  expect(copyText).toHaveBeenCalledWith('Round the total')
  listed.pop()
  await page.vm.$nextTick()
  expect(page.find('button').exists()).toBe(false)
})
