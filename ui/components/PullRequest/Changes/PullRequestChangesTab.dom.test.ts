/*
 * Mounts the changes tab against a fake backend and checks which lines it asks the diff viewer to
 * reveal. The viewer is replaced by a stub that records every call in a list shared by the whole
 * module. The mocks have to be registered before the tab is imported, because `vi.doMock` isn't
 * hoisted and affects later imports only; hence the dynamic imports.
 */
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, h, nextTick } from 'vue'
import type { PaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

const jumps: unknown[][] = []
vi.doMock('@/components/Git/Diff/DiffContinuousViewer.vue', () => ({
  default: defineComponent((_, { expose }) => {
    expose({ scrollToFile: () => {}, revealLine: (...to: unknown[]) => jumps.push(to) })
    return () => h('i')
  }),
}))
vi.doMock('../Review/PullRequestReviewSidebar.vue', () => ({ default: () => h('i') }))

const backend = new FakeBackend()
const origin = {
  forge: 'github',
  instance: 'github.com',
  repoFullName: 'ann/shop',
  number: 7,
  fetchedAtMs: 1,
}
const file = { path: 'a.ts', previousPath: null, status: 'modified', additions: 1, deletions: 1 }
Object.assign(backend.answers, {
  // The pull request and its diff share the head `a1`; a different head would make the data layer
  // load the diff again.
  get_pull_request: () => ({ ...origin, summary: { number: 7, labels: [] }, headSha: 'a1' }),
  get_pull_request_diff: () => ({ ...origin, headSha: 'a1', files: [file] }),
  get_pull_request_review_threads: () => ({ ...origin, threads: [] }),
  get_pull_request_viewed_files: () => ({ viewedPaths: [], fetchedAtMs: 1 }),
})
backend.addProject('/shop')
const page = await backend.openPage()
await page.init()
const { providePaneScope } = await import('@/components/Common/Panes/pane-scope.ts')
const { installToastQueue } = await import('@/platform/toast-queue.ts')
const { default: PullRequestChangesTab } = await import('./PullRequestChangesTab.vue')

test('a request to reveal a line is followed once, not again when the tab is mounted again', async () => {
  const binding = { kind: 'pullRequest', projectId: 'id:/shop', cwd: '/shop', number: 7 } as never
  const pane = { ...createBoundLeaf(), binding }
  const open = () =>
    mount(
      defineComponent(() => {
        providePaneScope({ paneId: pane.id } as PaneScope)
        return () => h(PullRequestChangesTab, { pane })
      }),
      { global: { plugins: [{ install: installToastQueue }] } },
    )
  // The line is the third argument of `revealLine`.
  const lines = () => jumps.map(([, , line]) => line)
  page.applyPullRequestOpenOptions(pane.id, { path: 'a.ts', line: 3 })
  const tab = open()
  await expect.poll(lines).toEqual([3])
  tab.unmount()
  open()
  await nextTick()
  // The second request also proves that the first wasn't repeated: a replay after the remount
  // would give 3, 3, 5 instead of 3, 5.
  page.applyPullRequestOpenOptions(pane.id, { path: 'a.ts', line: 5 })
  await expect.poll(lines).toEqual([3, 5])
})
