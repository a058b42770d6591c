import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, ref } from 'vue'
import type { GitReadPane } from './useGitReadPane.ts'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

const backend = new FakeBackend()
backend.answers.watch_git_worktree = () => null
const { projects } = backend.addProject('/shop')
const store = await backend.openPage()
const { useGitReadPane } = await import('./useGitReadPane.ts')

test('a failed read is shown in an empty pane, and reported elsewhere if the pane has content', async () => {
  await store.openGitCommitDiffPaneInDedicatedTab(projects[0]!.id, '/shop', 'Commit', 'abc')
  const known = ref<string | null>(null)
  let answer: string | null = null
  let pane: GitReadPane<'gitCommitDiff', string>
  const View = defineComponent(() => {
    pane = useGitReadPane({
      paneId: store.activePaneId.value!,
      kind: 'gitCommitDiff',
      read: async () => {
        if (!answer) throw new Error('There is no commit abc here.')
        known.value = answer
      },
      find: () => known.value,
      isReading: () => false,
    })
    return () => null
  })
  mount(View)
  const refresh = async () => {
    pane.refresh()
    await flushPromises()
    return [pane.data.value, pane.failure.value, store.state.error]
  }
  expect(await refresh()).toEqual([null, 'There is no commit abc here.', ''])
  answer = 'a diff'
  expect(await refresh()).toEqual(['a diff', null, ''])
  answer = null
  expect(await refresh()).toEqual(['a diff', null, 'There is no commit abc here.'])
})
