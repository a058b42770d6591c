import type { GitCommitSplitPlan } from '@shared/contract/commit-split.ts'
import { SPLIT_CHAT_PREFIX } from '@shared/ids.ts'
import { computed, type ComputedRef, type WritableComputedRef } from 'vue'
import type { SideChatSubject } from '@/components/AiPane/SideChat/useAiSideChat.ts'
import { percentOrDefault } from '@/model/pull-requests/pane-view-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const DEFAULT_PERCENT = 34

export function useCommitSplitChat(source: {
  paneId: string
  cwd: string
  projectId: () => string
  isAvailable: () => boolean
  plan: () => GitCommitSplitPlan | null
}): {
  open: WritableComputedRef<boolean>
  size: WritableComputedRef<number>
  subject: ComputedRef<SideChatSubject | null>
} {
  const { cwd, isAvailable, paneId, plan, projectId } = source
  const store = useVelmora()
  const view = computed(() => store.getPane(paneId)?.gitCommitSplit ?? {})
  const field = <T extends boolean | number>(name: string, read: (value: unknown) => T) =>
    computed<T>({
      get: () => read((view.value as Record<string, unknown>)[name]),
      set: value => store.setGitCommitSplit(paneId, { ...view.value, [name]: value }),
    })
  const snapshotId = computed(() => plan()?.snapshotId)
  const subject = computed<SideChatSubject | null>(() => {
    if (!isAvailable() || !snapshotId.value) return null
    return {
      key: snapshotId.value,
      label: 'AI · Split commits chat',
      cwd,
      projectRootPath: store.getProjectById(projectId())?.path ?? cwd,
      threadPrefix: SPLIT_CHAT_PREFIX,
      find: async () => plan()?.chatThreadId ?? null,
      link: async threadId =>
        (await invokeBackend('link_ai_thread_to_git_commit_split_chat', { cwd, threadId })).chatThreadId,
    }
  })
  return {
    open: field('chatOpen', value => value === true),
    size: field('chatWidth', value => percentOrDefault(value, DEFAULT_PERCENT)),
    subject,
  }
}
