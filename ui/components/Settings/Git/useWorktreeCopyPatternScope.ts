/*
 * Holds whether the copy patterns of all projects or of a single one are edited. `chosen` stores
 * the raw choice, `selectedScope` checks it against the current projects, and `scopeKind` and the
 * getters derive from that.
 */
import type { WorktreeCopyCommands } from '@shared/contract/worktree-copies.ts'
import { computed, ref, type WritableComputedRef } from 'vue'

export type WorktreeCopyPatternScope =
  WorktreeCopyCommands['update_git_worktree_copy_pattern_scope']['payload']['scope']

const ALL = '__allProjects__'

export function useWorktreeCopyPatternScope(projects: () => readonly { id: string; name: string }[]) {
  const chosen = ref(ALL)
  let lastProject: string | null = null
  const exists = (id: string | null) => projects().some(project => project.id === id)

  const selectedScope = computed({
    // A chosen project that no longer exists reads as `ALL`. `chosen` keeps its id, so the choice
    // returns if the project does.
    get: () => (exists(chosen.value) ? chosen.value : ALL),
    set(value) {
      chosen.value = value
      if (value !== ALL) lastProject = value
    },
  })
  const scopeKind: WritableComputedRef<'all' | 'project'> = computed({
    get: () => (selectedScope.value === ALL ? 'all' : 'project'),
    set(kind) {
      // Switching to 'project' goes back to the last one picked, or to the first in the list if
      // that is gone. With no projects, the scope stays as it is.
      const project = exists(lastProject) ? lastProject : projects()[0]?.id
      if (kind === 'all') selectedScope.value = ALL
      else if (project) selectedScope.value = project
    },
  })
  return {
    selectedScope,
    scopeKind,
    projectItems: computed(() => projects().map(({ id, name }) => ({ label: name, value: id }))),
    getSelectedPatternScope: (): WorktreeCopyPatternScope =>
      scopeKind.value === 'all'
        ? { kind: 'allProjects' }
        : { kind: 'project', projectId: selectedScope.value },
    getSelectedProjectId: (): string | null =>
      scopeKind.value === 'all' ? (projects()[0]?.id ?? null) : selectedScope.value,
  }
}
