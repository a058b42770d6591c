import { withoutTrailingSeparators } from '@shared/paths.ts'
import { computed, type ComputedRef, type Ref, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { findWorktreeOfPath } from '@/model/git/worktree-of-path.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { aiSessionViewInterest } from '@/store/ai/sessions/view-interest.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { useThreadMessages } from './useThreadMessages.ts'
import type { WorktreeMergeTarget } from './Worktree/worktree-merge-target.ts'

const MAX_ROOTS = 8

export interface AiThreadSession {
  /** Whether the thread is visible, so that its data must be loaded and kept up to date. */
  dataVisible: ComputedRef<boolean>
  sessionKey: ComputedRef<string>
  session: ComputedRef<PageAiSession | undefined>
  chatStatus: ComputedRef<PageAiSession['status']>
  automatedReadOnly: ComputedRef<boolean>
  threadCwd: ComputedRef<string>
  /**
   * Folder in which the next prompt runs. If the thread's worktree was deleted, this is the project's folder, from which a new
   * worktree is made.
   */
  promptCwd: ComputedRef<string>
  /** Folders against which relative paths in the transcript are resolved. */
  resolutionRoots: ComputedRef<string[]>
  messages: Readonly<Ref<readonly UiMessage[]>>
  mergeWorktree: ComputedRef<WorktreeMergeTarget | null>
}

export function useAiThreadSession(options: {
  threadId: () => string
  binding: () => AiBinding | null
  isActive: () => boolean
}): AiThreadSession {
  const store = useVelmora()
  const dataVisible = usePaneDataVisibility(options.isActive)
  const sessionKey = computed(() => aiThreadSessionKey(options.threadId()))
  const session = computed(() => store.state.aiSessions[sessionKey.value])
  const threadCwd = computed(() => session.value?.cwd || options.binding()?.cwd || '')
  const projectRoot = computed(
    () => session.value?.projectRootPath ?? options.binding()?.projectRootPath ?? null,
  )

  watch(
    () => (dataVisible.value ? options.threadId() : ''),
    (threadId, _, onCleanup) => {
      if (!threadId) return
      const release = aiSessionViewInterest.acquire(threadId)
      const stopWatching = store.watchAiSessionStaleness(aiThreadSessionKey(threadId))
      // While no view showed the thread, the page got no events about it, so load its current state.
      if (session.value) void store.refreshAiSessionThread(threadId)
      onCleanup(() => {
        release()
        stopWatching()
      })
    },
    { immediate: true },
  )

  return {
    dataVisible,
    sessionKey,
    session,
    chatStatus: computed(() => session.value?.status ?? 'ready'),
    automatedReadOnly: computed(() => session.value?.automatedReadOnly ?? false),
    threadCwd,
    promptCwd: computed(
      () => (store.isWorktreeGone(options.binding()) && projectRoot.value) || threadCwd.value,
    ),
    resolutionRoots: computed(() => {
      const binding = options.binding()
      const project =
        (binding && store.getProjectForBinding(binding)) ??
        store.getProjectForCwd(session.value?.projectRootPath ?? threadCwd.value)
      const envs = project ? store.getProjectEnvs(project.id).map(({ rootPath }) => rootPath) : []
      const roots = [threadCwd.value, projectRoot.value ?? project?.path ?? '', ...envs]
        .map(root => root.trim())
        .filter(Boolean)
        .map(root => withoutTrailingSeparators(root) || root)
      return [...new Set(roots)].slice(0, MAX_ROOTS)
    }),
    messages: useThreadMessages(() => session.value),
    mergeWorktree: computed(() => {
      // An agent that only plans changes no files, so there is nothing to merge.
      const isPlan = session.value?.link?.step === 'planning'
      if (session.value?.status !== 'ready' || isPlan || !projectRoot.value) return null
      const project = store.getProjectForCwd(projectRoot.value)
      const worktree =
        project && findWorktreeOfPath(store.state.git.linkedWorktrees[project.id], threadCwd.value)
      if (!project || !worktree) return null
      return {
        projectId: project.id,
        projectRootPath: projectRoot.value,
        worktreePath: worktree.path,
        ...(worktree.targetBranch && { targetBranch: worktree.targetBranch }),
      }
    }),
  }
}
