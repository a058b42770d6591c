/*
 * Works out for each project whether its folder is missing, how many threads wait for input, how
 * many checks fail and whether something runs. One computed value maps runtime keys to projects,
 * and two more use the current state to find the projects with running terminals and to count
 * waiting threads. The index combines these with the missing folders and the pull request signals.
 * It keeps the old record of a project whose values are equal, so readers can compare by identity.
 */
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { computed } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { threadNeedsInput } from '@/model/explorer/attention-badges.ts'
import { scriptIdAliases } from '@/model/terminals/script-ids.ts'
import { paneDisplayStatus } from '@/model/terminals/script-status.ts'
import { NO_ATTENTION, type ProjectAttention } from '@/model/workspace/projects/project-attention.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import type { WorkspaceSelectors } from './base/workspace-selectors.ts'

export interface ProjectActivityIndex {
  /**
   * Returns what needs attention in a project, or outside of all projects for null. Returns the same object as long as nothing
   * has changed.
   */
  getProjectAttention: (projectId: string | null) => ProjectAttention
}

/**
 * Panes of other kinds, such as AI threads or tasks, get no entry in the map of owners.
 */
const RUNNABLE: readonly PaneBinding['kind'][] = ['script', 'shell', 'customScript']

export function createProjectActivityIndex(
  state: AppState,
  { getScriptById, getProjectForBinding, getProjectForCwd, getProjectIdForCwd }: WorkspaceSelectors,
): ProjectActivityIndex {
  /**
   * The project of each terminal and thread, by its key. A changed status then needs only one lookup. Scripts are missing here,
   * because they know their project.
   */
  const owners = computed(() => {
    // The bindings that a pane keeps for its environments are entered as well, so a terminal
    // counts even while its pane shows another one. Null as a value means that the terminal is
    // known but belongs to no project.
    const byKey = new Map<string, string | null>()
    for (const { root } of allTabs(state))
      for (const { id, binding, envBindings } of listLayoutPanes(root))
        for (const shown of [binding, ...Object.values(envBindings ?? {})])
          if (shown && RUNNABLE.includes(shown.kind))
            byKey.set(getBindingRuntimeKey(shown, id), getProjectForBinding(shown)?.id ?? null)
    // Adds terminals and scripts that run without a pane.
    for (const { key, kind, binding, cwd } of state.activity.items)
      if (RUNNABLE.some(known => known === kind) && !byKey.has(key) && !getScriptById(key))
        byKey.set(key, (getProjectForBinding(binding ?? null) ?? getProjectForCwd(cwd))?.id ?? null)
    return byKey
  })
  /** Returns the project of a terminal, thread or script. Undefined if the key is unknown. */
  function ownerOf(key: string): string | null | undefined {
    const owner = owners.value.get(key)
    // The check is for undefined and not for null, because null is a valid answer and must not
    // lead to the search for a script.
    return owner === undefined ? getScriptById(key)?.projectId : owner
  }
  const running = computed(() => {
    const keys = new Set([...Object.keys(state.paneStatuses), ...Object.keys(state.scriptRuntime)])
    const projects = new Set<string | null>()
    for (const key of keys) {
      // The same script can be known under several ids, so the first alias with a known owner
      // decides.
      const owner = scriptIdAliases(key)
        .map(ownerOf)
        .find(found => found !== undefined)
      // Keys without a known owner are left out, while those with the owner null count for what
      // lies outside of all projects.
      if (owner !== undefined && paneDisplayStatus(state, key) === 'running') projects.add(owner)
    }
    return projects
  })
  const waiting = computed(() => {
    const counts = new Map<string | null, number>()
    for (const thread of Object.values(state.aiThreadSummaries)) {
      if (thread.purpose === 'orvoCompanion' || !threadNeedsInput(thread)) continue
      const { cwd, projectRootPath, purpose } = thread
      // Such a thread belongs to no project, even if its working folder lies inside one.
      const isOfNone = purpose === 'orvo' && !projectRootPath
      // The root of the project is preferred, as the working folder may be a different one.
      const id = isOfNone ? null : getProjectIdForCwd(projectRootPath ?? cwd)
      counts.set(id, (counts.get(id) ?? 0) + 1)
    }
    return counts
  })
  // Read only once, so updates have to change this object in place. An object that replaced it
  // later wouldn't be seen here.
  const { signalsByProjectId } = state.pullRequests
  // Vue passes in the previous result, which is undefined on the first run.
  const index = computed((before?: ReadonlyMap<string | null, ProjectAttention>) => {
    const ids = [null, ...state.data.projects.map(({ id }) => id)]
    const records = ids.map((id): [string | null, ProjectAttention] => {
      const old = before?.get(id)
      const now = {
        folderMissing: id !== null && state.missingProjectIds.includes(id),
        needsInput: waiting.value.get(id) ?? 0,
        checksFailing: id === null ? 0 : (signalsByProjectId[id]?.checksFailing.length ?? 0),
        running: running.value.has(id),
      }
      // Without an old record the first comparison already fails, as undefined never equals a
      // boolean. The lines after it can therefore read old directly.
      const isSame =
        old?.folderMissing === now.folderMissing &&
        old.needsInput === now.needsInput &&
        old.checksFailing === now.checksFailing &&
        old.running === now.running
      return [id, isSame ? old : now]
    })
    return new Map(records)
  })
  return { getProjectAttention: id => index.value.get(id) ?? NO_ATTENTION }
}
