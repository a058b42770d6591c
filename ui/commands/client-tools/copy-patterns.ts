/*
 * Lets an assistant read, replace and preview the patterns that decide what is copied into git
 * worktrees. A call first settles on a context, either the one named by its context_id or a
 * temporary one over the stored settings, and then reaches patterns and scope through the
 * functions of that context alone. The backend works out the changed value and the effective list,
 * while the context stores the value. Reading and replacing both answer with the same kind of
 * snapshot.
 */
import type { WorktreeCopyPatterns } from '@shared/settings/app-settings.ts'
import { type Fields, textOf } from '@/model/ai/tool-values.ts'
import type { AppAiContext, CopyPatternScope } from '@/model/assistant/app-ai-contexts.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import type { ClientToolContext, ToolAction } from '@/store/assistant/client-tool-context.ts'
import { currentSettings, savePersonsEdits, saveSetting } from './settings.ts'
import { findProject } from './shared.ts'

type Context = Extract<AppAiContext, { kind: 'gitWorktreeCopyPatterns' }>

/**
 * Gives access to the copy patterns in the settings. Choosing a scope here doesn't change the one selected in the settings page.
 */
function settingsContext({ runner }: ClientToolContext): Context {
  // Lives in the closure, so it lasts as long as this one context object. Since it starts at all
  // projects, a call without a context_id that says scope "project" must also give a project_id,
  // or readScope throws.
  let scope: CopyPatternScope = { kind: 'allProjects' }
  return {
    contextId: 'settings:git-worktree-copy-patterns',
    kind: 'gitWorktreeCopyPatterns',
    label: 'Worktree copy patterns',
    getPatterns: () => currentSettings(runner).gitWorktreeCopyPatterns,
    applyPatterns: patterns => saveSetting(runner, 'gitWorktreeCopyPatterns', patterns),
    getSelectedScope: () => scope,
    setSelectedScope: next => (scope = next),
    getSelectedProjectId: () => (scope.kind === 'project' ? scope.projectId : null),
  }
}
function findContext(input: Fields, context: ClientToolContext): Context {
  const id = textOf(input.context_id)
  // A missing id and an id that resolves to nothing both end at the settings below. Only a context
  // of another kind is refused.
  const found = id ? context.appAiPrompt.resolveContext(id) : null
  if (found && found.kind !== 'gitWorktreeCopyPatterns')
    throw new Error(`Context ${id} is not a worktree copy-pattern context.`)
  return found ?? settingsContext(context)
}

async function takeSnapshot(
  { runner }: ClientToolContext,
  { contextId, getSelectedProjectId, getSelectedScope }: Context,
  value: WorktreeCopyPatterns,
): Promise<Fields> {
  // The value is a parameter and isn't read from the context, so that the answer after a change
  // describes exactly what the backend returned. Without a selected project the list for all
  // projects is itself the effective one, and the backend isn't asked.
  const projectId = getSelectedProjectId()
  const effective = projectId
    ? await invokeBackend('get_effective_git_worktree_copy_patterns', { value, projectId })
    : value.allProjects
  return {
    contextId,
    selectedScope: getSelectedScope().kind,
    selectedProjectId: projectId,
    patterns: value,
    effectivePatterns: effective,
    projects: runner.state.data.projects.map(({ id, name }) => ({
      id,
      name,
      hasOwnPatterns: Object.hasOwn(value.projectOverrides, id),
    })),
  }
}
/**
 * The first match wins. For example, scope "allProjects" together with a project_id gives all
 * projects, a project_id alone gives that project, and neither of them keeps the scope that the
 * context has.
 */
function readScope(input: Fields, { runner }: ClientToolContext, chosen: CopyPatternScope): CopyPatternScope {
  if (input.scope === 'allProjects') return { kind: 'allProjects' }
  if (textOf(input.project_id)) return { kind: 'project', projectId: findProject(runner, input).id }
  if (input.scope !== 'project') return chosen
  if (chosen.kind === 'project') return chosen
  throw new Error('project_id is required for the scope "project". Call list_projects first.')
}

const activityTargets: ToolAction['activityTargets'] = ({ context_id: id }) =>
  textOf(id)
    ? [
        { kind: 'context', contextId: textOf(id) },
        { kind: 'settings', tab: 'git' },
      ]
    : []
export const copyPatternTools = {
  get_git_worktree_copy_patterns: {
    activityTargets,
    handler(input, context) {
      const found = findContext(input, context)
      return takeSnapshot(context, found, found.getPatterns())
    },
  },
  set_git_worktree_copy_patterns: {
    activityTargets,
    async handler(input, context) {
      const found = findContext(input, context)
      // Entries that textOf turns into an empty text are dropped. An empty list is still a list
      // and passes the check, which leaves the scope with no patterns.
      const patterns = Array.isArray(input.patterns) ? input.patterns.map(textOf).filter(Boolean) : null
      if (!patterns) throw new Error('patterns must be a list of texts.')
      const scope = readScope(input, context, found.getSelectedScope())
      // Has to come before the patterns are read. The whole value is written back further down, so
      // a value read earlier would undo the edits saved here.
      await savePersonsEdits(context.runner)
      const current = found.getPatterns()
      // Undefined for a project that has had no list of its own. Nothing is then reported as
      // removed, even if patterns for all projects no longer apply to it.
      const before =
        scope.kind === 'project' ? current.projectOverrides[scope.projectId] : current.allProjects
      const value = await invokeBackend('update_git_worktree_copy_pattern_scope', {
        value: current,
        scope,
        patterns,
      })
      // The snapshot at the end reads the scope from the context, so it must be set by then to
      // describe the scope that was changed.
      await found.setSelectedScope(scope)
      await found.applyPatterns(value)
      await context.runner.flushSettingsAutosave({ source: 'appAi' })
      // The new list replaces the former one. The result names removed patterns, so that an agent that only wanted to add one
      // notices its mistake.
      const removed = (before ?? []).filter(pattern => !patterns.includes(pattern))
      return { ...(await takeSnapshot(context, found, value)), removed }
    },
  },
  preview_git_worktree_copy_patterns: {
    activityTargets,
    async handler(input, context) {
      if (!hasBackend()) throw new Error('A local backend connection is required to preview project files.')
      const found = findContext(input, context)
      // The temporary settings context has no project selected, so there the id can come only from
      // the input.
      const projectId = textOf(input.project_id) || found.getSelectedProjectId()
      const project = findProject(context.runner, { project_id: projectId })
      const value = found.getPatterns()
      const patterns = await invokeBackend('get_effective_git_worktree_copy_patterns', {
        value,
        projectId: project.id,
      })
      // Takes the effective list and not the stored one, so the preview shows what holds for this
      // project.
      const preview = await invokeBackend('preview_git_worktree_copy_patterns', {
        cwd: project.path,
        patterns,
      })
      return { projectId: project.id, patterns, ...preview }
    },
  },
} satisfies Record<string, ToolAction>
