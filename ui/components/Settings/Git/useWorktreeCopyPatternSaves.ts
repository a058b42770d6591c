import { useDebounceFn } from '@vueuse/core'
import { computed, onScopeDispose, ref, watch, type WritableComputedRef } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '@/store/app/app-log.ts'
import { state } from '@/store/app/state.ts'
import type { WorktreeCopyPatternScope } from './useWorktreeCopyPatternScope.ts'

const SAVE_AFTER_MS = 300

/** The copy patterns of a project, or of all, as editable text. The backend reads the text and returns the new setting. */
export function useWorktreeCopyPatternSaves(
  getScope: () => WorktreeCopyPatternScope,
): WritableComputedRef<string> {
  const unsaved = ref<string | null>(null)
  let scope = getScope()
  /** The last save. The next one waits for it, because it needs the setting that the backend returns. */
  let saves = Promise.resolve()

  async function send(text: string, target: WorktreeCopyPatternScope): Promise<void> {
    try {
      state.settingsDraft.gitWorktreeCopyPatterns = await invokeBackend(
        'update_git_worktree_copy_pattern_scope',
        {
          value: state.settingsDraft.gitWorktreeCopyPatterns,
          scope: target,
          patterns: text.split(/\r?\n/),
        },
      )
      if (unsaved.value === text && target === scope) unsaved.value = null
    } catch (error) {
      recordError(state, 'settings', error)
    }
  }
  function save(): void {
    const [text, target] = [unsaved.value, scope]
    if (text !== null) saves = saves.then(() => send(text, target))
  }
  const saveSoon = useDebounceFn(save, SAVE_AFTER_MS)
  watch(
    () => JSON.stringify(getScope()),
    () => {
      // The person selects another project. Save the pending text for the previous one first.
      save()
      scope = getScope()
      unsaved.value = null
    },
  )
  onScopeDispose(save)

  return computed({
    get() {
      if (unsaved.value !== null) return unsaved.value
      const { allProjects, projectOverrides } = state.settingsDraft.gitWorktreeCopyPatterns
      const current = getScope()
      const lines = current.kind === 'project' ? projectOverrides[current.projectId] : allProjects
      return (lines ?? []).join('\n')
    },
    set(text) {
      unsaved.value = text
      void saveSoon()
    },
  })
}
