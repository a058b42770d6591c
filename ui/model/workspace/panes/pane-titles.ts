import type { ProjectScript } from '@shared/contract/workspace.ts'
import { worktreeEnvLabel, worktreePathOfEnvId } from '@shared/project-envs.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { BindingOf, PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'
import { formatTaskBoardLabel } from '@shared/workspace/pane-binding-texts.ts'
import { applyShellLabel, getBindingTitle } from '@shared/workspace/pane-bindings.ts'
import type { AppState } from '../../app/app-state.ts'
import { startedThreadTitle } from '../../ai/threads/thread-entries.ts'
import { findDeclaredPane } from '../../extensions/find-extension.ts'
import { findPullRequestTabLabel } from '../../pull-requests/tab-labels.ts'
import { getBindingEnvId } from './pane-environments.ts'

type FindScript = (id: string) => ProjectScript | null
type LiveTitles = { [K in PaneBindingKind]?: (binding: BindingOf<K>, state: AppState) => string | null }

const folderName = (path: string | null | undefined) => path?.split(/[/\\]/).findLast(Boolean) ?? ''
const findWorktree = ({ git }: AppState, place: string) =>
  Object.values(git.linkedWorktrees)
    .flat()
    .find(worktree => worktree?.path === place || worktree?.folder === place)
/** The name of a worktree. Only its folder is known before the worktrees are read and after it is deleted. */
function worktreeName(state: AppState, place: string | null): string {
  const worktree = place && findWorktree(state, place)
  return worktree ? worktreeEnvLabel(worktree) : folderName(place)
}
const worktreeNameOf = (state: AppState, binding: PaneBinding | null) =>
  worktreeName(state, worktreePathOfEnvId(getBindingEnvId(binding)))

/** Finds a project, so that its current name is shown. The label that was stored with a pane may contain an outdated one. */
const findProject = ({ data }: AppState, projectId: string) =>
  data.projects.find(({ id }) => id === projectId)

/** Titles from current records. They replace the label that was stored when the pane was opened. */
const liveTitles: LiveTitles = {
  automation: ({ automationId }, { data }) =>
    data.automations.find(({ id }) => id === automationId)?.name ?? null,
  pullRequest: (binding, state) => findPullRequestTabLabel(state, binding),
  pullRequestDiff: (binding, state) => findPullRequestTabLabel(state, binding),
  extension: (binding, state) => findDeclaredPane(state, binding)?.title ?? null,
  // The worktree is named even if there is only one shell, so that no command meant for the project runs there by mistake.
  shell(binding, state) {
    const worktree = worktreeNameOf(state, binding)
    const project = binding.scope === 'project' ? findProject(state, binding.projectId) : undefined
    // The person may have given the terminal a name of its own.
    const named = { ...binding, label: project?.name ?? binding.label }
    const { label } = applyShellLabel(named, state.explorer.shellLabels)
    return worktree ? `${label} · ${worktree}` : label
  },
  taskBoard({ projectId }, state) {
    const project = findProject(state, projectId)
    return project ? formatTaskBoardLabel(project.name) : null
  },
  // The worktree's name distinguishes this pane from that of the project's own folder.
  gitCommit({ projectId, cwd }, state) {
    const project = findProject(state, projectId)
    if (!project) return null
    const title = `Git · ${project.name}`
    return project.path === cwd ? title : `${title} · ${worktreeName(state, cwd)}`
  },
  // With the stored label, all threads of a project would have the same title.
  ai: ({ threadId }, { aiThreadSummaries }) => startedThreadTitle(aiThreadSummaries[threadId ?? '']) ?? null,
}

export function paneBindingTitle(
  state: AppState,
  binding: PaneBinding | null,
  findScript: FindScript,
): string {
  const liveTitle = binding && (liveTitles as Record<string, LiveTitles['ai']>)[binding.kind]
  return liveTitle?.(binding as BindingOf<'ai'>, state) || getBindingTitle(binding, findScript)
}
/** The title that the person gave the pane, or else that of its content. */
export function paneTitle(state: AppState, pane: LayoutLeaf | undefined, findScript: FindScript): string {
  return pane?.titleOverride?.trim() || paneBindingTitle(state, pane?.binding ?? null, findScript)
}

/** Details that distinguish panes with equal names: package, folder and worktree. */
export function listBindingDetails(
  state: AppState,
  binding: PaneBinding | null,
  findScript: FindScript,
): string[] {
  const script = binding?.kind === 'script' ? findScript(binding.scriptId) : null
  return [script?.sourceName ?? '', folderName(script?.cwd), worktreeNameOf(state, binding)]
}
