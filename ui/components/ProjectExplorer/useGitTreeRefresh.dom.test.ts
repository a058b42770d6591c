/*
 * Checks that a change of a file isn't lost when it arrives during a running read of the branches.
 * The store is replaced by two mock functions, and worktree changes are sent in by hand, so the
 * test controls when each read ends.
 */
import { effectScope } from 'vue'
import { expect, test, vi } from 'vitest'
import type { GitExplorerProject } from '@/model/explorer/git-tree.ts'
import { setActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { PlatformAdapter } from '@/platform/platform-adapter.ts'
import { handleGitWorktreeChanged } from '@/store/git/worktree-watch.ts'
import { useGitTreeRefresh } from './useGitTreeRefresh.ts'

/**
 * Must be hoisted, because `vi.mock` is moved above the imports and its factory uses this object.
 */
const store = vi.hoisted(() => ({
  refreshGitProject: vi.fn(),
  refreshGitProjectSummary: vi.fn().mockResolvedValue(null),
}))
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => store }))

test('a file that changes while the branches are being read makes them be read again', async () => {
  setActivePlatformAdapter({
    app: { hasBackend: false },
    window: { onFocusChanged: () => () => {} },
  } as unknown as PlatformAdapter)
  // The first read never ends, so the change below surely arrives while it is running. Later reads
  // end at once.
  store.refreshGitProject.mockReturnValueOnce(new Promise(() => {})).mockResolvedValue(null)
  const project = { project: { id: 'shop', path: '/shop' }, worktrees: [] } as unknown as GitExplorerProject
  const scope = effectScope()
  scope.run(() =>
    useGitTreeRefresh({ projects: () => [project], isLive: () => true, isExpanded: () => true }),
  )
  expect(store.refreshGitProject).toHaveBeenCalledTimes(1)

  handleGitWorktreeChanged({ cwd: '/shop', refsChanged: false })
  expect(store.refreshGitProject).toHaveBeenCalledTimes(2)
  // The second read ends asynchronously. The change is sent again on each try until one is
  // answered with the summary alone.
  await vi.waitFor(() => {
    handleGitWorktreeChanged({ cwd: '/shop', refsChanged: false })
    expect(store.refreshGitProjectSummary).toHaveBeenCalled()
  })
  // Ends the effects that the composable registered in this scope.
  scope.stop()
})
