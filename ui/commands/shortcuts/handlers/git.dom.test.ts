import type { Project } from '@shared/contract/workspace.ts'
import { createProjectShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import { expect, it } from 'vitest'
import { createApp } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
import { createShortcutTarget } from '../shortcut-target.ts'

it("opens the changes of the active pane's checkout, also if the commit pane is in another tab", async () => {
  const backend = new FakeBackend()
  const project = { id: 'p', name: 'Shop', path: '/p', scriptGroups: [] } as unknown as Project
  const tree = { path: '/w', folder: '/w', branch: 'fix', displayName: null, threadId: null }
  backend.answers.get_git_repo_snapshot = () => ({ summary: {}, recentCommits: [] })
  backend.answers.get_git_status = () => ({ branch: 'main', rootPath: '/p' })
  backend.answers.list_git_worktrees = () => [tree]
  backend.setProjects([project])
  const store = await backend.openPage()
  await store.init()
  await store.refreshProjectEnvs('p')
  const target = createShortcutTarget(store)
  // Imported after `openPage`, which resets the modules.
  const { createGitPaneShortcutHandlers } = await import('./git.ts')
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  installToastQueue(createApp({}))
  const { openGitBranchPicker, openGitCommitPane } = createGitPaneShortcutHandlers(store, target)
  const shell = createProjectShellBinding(project)
  const openShell = () => store.openPane({ binding: shell, placement: { mode: 'newTab' } })
  const [own, fix] = [await openShell(), await openShell()]
  store.setActiveEnv(fix!.tabId, 'p', 'wt:/w')

  for (const [place, cwd] of [
    [own, '/p'],
    [fix, '/w'],
    [own, '/p'],
  ] as const) {
    store.activateTab(place!.tabId)
    openGitBranchPicker!()
    expect(store.state.git.branchPicker.worktreePath).toBe(cwd === '/w' ? cwd : null)
    openGitCommitPane!()
    const shown = () => {
      const pane = target.getVisiblePane()!
      return findLeaf(pane.tab.root, pane.paneId)!.binding
    }
    await expect.poll(shown).toMatchObject({ kind: 'gitCommit', cwd })
  }
})
