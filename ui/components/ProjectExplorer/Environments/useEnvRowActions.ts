import { toErrorMessage } from '@shared/errors.ts'
import type { DropdownMenuItem } from '@nuxt/ui'
import type { Task } from '@shared/contract/task-records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { worktreeTitle } from '@shared/project-envs.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import type { MenuEntry } from '@/model/app/menu-entry.ts'
import { worktreeBinding } from '@/model/git/git-pane-bindings.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { isLocalDesktopHost, openFileInEditor, openPathInFileManager } from '@/store/app/open-local.ts'
import { fetchSubmodules } from '@/store/git/fetch-submodules.ts'
import { onceAtRef } from '@/store/git/slow-refs.ts'
import { canCreateEnvPullRequest, openPullRequestCreate } from '@/store/pull-requests/open-create.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { WorktreeEnv } from '@/store/workspace/base/project-envs.ts'
import { openEnvTerminal, showEnv } from '@/store/workspace/panes/open-env-terminal.ts'
import type { EnvNaming } from './useEnvNaming.ts'
import { attempt } from '@/store/app/attempt.ts'

export interface EnvRowActions {
  /** Switches the tab to the environment. If the tab has no pane that can follow, opens a terminal there. */
  select: (project: Project, env: WorktreeEnv) => void
  openTerminal: (project: Project, env: WorktreeEnv) => void
  openWorktree: (project: Project, env: WorktreeEnv) => void
  canCreatePullRequest: (env: WorktreeEnv) => boolean
  createPullRequest: (env: WorktreeEnv) => void
  /** Updates a worktree with new commits of its pull request. */
  updateFromPullRequest: (env: WorktreeEnv) => void
  rename: (env: WorktreeEnv) => void
  remove: (env: WorktreeEnv) => void
  menuOf: (project: Project, env: WorktreeEnv, task?: Task | null) => DropdownMenuItem[][]
}

type Entry = MenuEntry<() => unknown>

export function useEnvRowActions(tabId: () => string, name: (naming: EnvNaming) => void): EnvRowActions {
  const store = useVelmora()
  const toasts = useToastQueue()
  const toItems = useMenuItems()
  const tell = (title: string) => (error: unknown) =>
    void toasts.add({
      title,
      description: toErrorMessage(error),
      icon: 'i-lucide-triangle-alert',
      color: 'error',
    })

  const openTerminal = (project: Project, env: WorktreeEnv) => openEnvTerminal(store, project.id, env.id)
  const openThread = ({ name: projectName, path }: Project, { rootPath }: WorktreeEnv) =>
    attempt(
      store.state,
      store.openPane({
        binding: createAiBinding(
          store.getPreferredAiPaneAgent(),
          rootPath,
          `AI · ${projectName}`,
          undefined,
          { projectRootPath: path },
        ),
        placement: { mode: 'dedicated' },
        reuse: { ai: true },
        aiProjectCwd: path,
      }),
    )
  async function removeWorktree({ projectId, worktree }: WorktreeEnv): Promise<void> {
    if (!worktree) return
    // Read the title now, as the row is gone after the deletion.
    const called = worktreeTitle(worktree, store.getAiThreadSummary(worktree.threadId ?? '')?.title)
    if (!(await store.deleteGitWorktree(projectId, worktree.path, called))) return
    toasts.add({
      title: 'Worktree deleted',
      description: `${called} was at ${worktree.path}.`,
      icon: 'i-lucide-check',
      color: 'success',
    })
  }
  const remove = (env: WorktreeEnv) =>
    attempt(
      store.state,
      onceAtRef(env.projectId, env.worktree?.path ?? '', 'delete', () => removeWorktree(env)),
    )
  function rename({ projectId, worktree }: WorktreeEnv): void {
    if (worktree) name({ projectId, worktree })
  }
  function openWorktree(project: Project, { label: called, worktree }: WorktreeEnv): void {
    if (!worktree) return
    const { label } = worktreeBinding(project, worktree, called)
    void attempt(
      store.state,
      store.openGitWorktreePaneInDedicatedTab(project.id, project.path, worktree.path, label),
    )
  }

  const canCreatePullRequest = ({ projectId, worktree }: WorktreeEnv) =>
    canCreateEnvPullRequest(store.state, projectId, worktree)
  const createPullRequest = ({ projectId, rootPath }: WorktreeEnv) =>
    void openPullRequestCreate(projectId, rootPath)
  async function updateFromPullRequest({ projectId, rootPath }: WorktreeEnv): Promise<void> {
    const { useWorktreePullRequestUpdate } =
      await import('@/components/PullRequest/CheckoutSync/useWorktreePullRequestUpdate.ts')
    await useWorktreePullRequestUpdate().updateFromPullRequest(projectId, rootPath)
  }

  return {
    openTerminal,
    openWorktree,
    canCreatePullRequest,
    createPullRequest,
    updateFromPullRequest: env => void updateFromPullRequest(env),
    rename,
    remove,
    select: (project, env) => showEnv(store, tabId(), project.id, env.id),
    menuOf(project, env, task) {
      const { rootPath: path, worktree } = env
      const open: Entry[] = [
        {
          label: 'New AI session',
          icon: 'i-lucide-bot',
          needs: 'allowAiSessions',
          opensPane: true,
          action: () => openThread(project, env),
        },
        {
          label: 'Open terminal',
          icon: 'i-lucide-square-terminal',
          needs: 'allowTerminals',
          command: 'openExplorerRowTerminal',
          action: () => openTerminal(project, env),
        },
      ]
      if (isLocalDesktopHost())
        open.push(
          {
            label: 'Open in editor',
            icon: 'i-lucide-code',
            action: () => openFileInEditor({ path }).catch(tell('Could not open in editor')),
          },
          {
            label: 'Open folder',
            icon: 'i-lucide-folder-open',
            action: () => openPathInFileManager(path).catch(tell('Could not open folder')),
          },
        )
      if (!worktree) return toItems([open], act => act())
      const work: Entry[] = [
        {
          label: 'Review & merge',
          icon: 'i-lucide-git-merge',
          opensPane: true,
          action: () => openWorktree(project, env),
        },
      ]
      if (task)
        work.push({
          label: 'Open task',
          icon: 'i-lucide-square-kanban',
          opensPane: true,
          action: () => store.openTaskPane(project.id, task.id),
        })
      if (canCreatePullRequest(env))
        work.push({
          label: 'Create pull request',
          icon: 'i-lucide-git-pull-request',
          needs: 'allowGitMutations',
          action: () => createPullRequest(env),
        })
      if (worktree.pullRequestBehind)
        work.push({
          label: 'Update from pull request',
          icon: 'i-lucide-arrow-down-to-line',
          needs: 'allowGitMutations',
          action: () => updateFromPullRequest(env),
        })
      if (worktree.emptySubmodules)
        work.push({
          label: 'Fetch submodules',
          icon: 'i-lucide-download',
          needs: 'allowTerminals',
          opensPane: true,
          action: () => fetchSubmodules(store, worktree.path),
        })
      const change: Entry[] = [
        {
          label: 'Rename…',
          icon: 'i-lucide-pencil',
          needs: 'allowGitMutations',
          command: 'renameExplorerRow',
          action: () => rename(env),
        },
        {
          label: 'Delete environment…',
          icon: 'i-lucide-trash-2',
          needs: 'allowGitMutations',
          color: 'error',
          command: 'deleteExplorerRow',
          action: () => remove(env),
        },
      ]
      return toItems([worktree.prunable ? [] : open, work, change], act => act())
    },
  }
}
