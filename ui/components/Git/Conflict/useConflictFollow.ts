import type { GitConflictFile } from '@shared/contract/git.ts'
import { markRaw, ref, type Ref, watch } from 'vue'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { subscribeGitWorktreeChanges } from '@/store/git/worktree-watch.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const isSame = (a: GitConflictFile, b: GitConflictFile) =>
  a.status === b.status && a.worktreeText === b.worktreeText && a.oursText === b.oursText

/**
 * Follows changes of the file outside of the editor, such as an aborted merge. Returns whether the conflict is gone. Unsaved
 * edits then stay visible for copying.
 */
export function useConflictFollow(isDirty: () => boolean): Readonly<Ref<boolean>> {
  const store = useVelmora()
  const toasts = useToastQueue()
  const editor = store.state.git.conflictEditor
  const isGone = ref(false)

  async function follow(cwd: string, path: string): Promise<void> {
    if (editor.loading || editor.submitting || !editor.file) return
    const file = await store.loadGitConflictFile(cwd, path, { silent: true }).catch(() => undefined)
    // Reading may have failed, or the editor may show another file by now.
    if (file === undefined || editor.submitting || editor.cwd !== cwd || editor.path !== path || !editor.file)
      return
    isGone.value = !file
    if (isDirty()) return
    if (file) {
      if (!isSame(file, editor.file)) editor.file = markRaw(file)
      return
    }
    store.closeGitConflictEditor()
    const title = 'Conflict settled elsewhere'
    toasts.add({ title, description: `${path} is no longer in conflict.`, icon: 'i-lucide-git-merge' })
  }
  watch(
    () => [editor.cwd, editor.path] as const,
    ([cwd, path], _before, onCleanup) => {
      isGone.value = false
      if (cwd && path) onCleanup(subscribeGitWorktreeChanges(cwd, () => void follow(cwd, path)))
    },
    { immediate: true },
  )
  return isGone
}
