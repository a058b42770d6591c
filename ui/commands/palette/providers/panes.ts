/*
 * Builds the rows offered for filling one particular pane: new terminals, agents and scripts, and
 * existing scripts, packages, worktrees, commits, tasks and automations. Each exported builder
 * turns store state into rows, and selecting a row turns the thing it stands for into a pane
 * binding that the store adds to the target. Custom scripts and new automations are the
 * exceptions, because the store creates those itself and is handed the target. Bindings are made
 * on selection, so building the rows leaves the workspace as it is.
 */
import { branchLabel } from '@shared/project-envs.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import {
  createAiBinding,
  createAutomationBinding,
  createBrowserBinding,
  createGitCommitBinding,
  createGitCommitDiffBinding,
  createGitCommitGraphBinding,
  createGitWorktreeBinding,
  createLibraryContentBinding,
  createPackageShellBinding,
  createProjectShellBinding,
  createShellBindingInstance,
  createTaskBinding,
  createTaskBoardBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import { scriptGroupIcon } from '@/model/explorer/script-group-order.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { canReadTasks } from '@/store/tasks/task-access.ts'
import { findEnvHere, findWorktreeHere } from '@/store/workspace/panes/bind-here.ts'
import type { PaneTarget } from '@/store/workspace/panes/open-pane-request.ts'
import type { CommandPaletteItem, PaletteSearchInfo, PaletteSource } from '../palette-item.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { buildGroupScripts, listPresentProjects, listScriptGroups } from './projects.ts'
import { listProjectTaskEntries } from './tasks.ts'

/** Input of the functions that build items to fill a pane. */
export interface PaneTargetPaletteContext extends PaletteSource {
  /**
   * The place the chosen content goes to. The callbacks keep it, so a list of rows belongs to this
   * one target and has to be built again for another.
   */
  target: PaneTarget
}

/**
 * The shared last step of the rows that have a binding. It passes on what the store returns, so a
 * callback's result is that of the store.
 */
const openBindingInPaneTarget = ({ store, target }: PaneTargetPaletteContext, binding: PaneBinding) =>
  store.addBindingToPaneTarget(target, binding)
/**
 * Puts the project's name and path into the context as well as into their own fields. A project
 * “shop” in `/src/shop` with the words “git commit” gets the context “shop /src/shop git commit”.
 * The path serves as `cwd` too.
 */
const createPaletteSearchInfo = ({ id, name, path }: Project, context: string): PaletteSearchInfo => ({
  projectId: id,
  fields: { project: name, path, cwd: path, context: `${name} ${path} ${context}` },
})

/**
 * This row belongs to no project, so it sets `forAnyProject` and leaves `projectId` out of its
 * search info, unlike the rows made with `createPaletteSearchInfo`.
 */
function buildBrowserItem(source: PaneTargetPaletteContext): CommandPaletteItem {
  return {
    id: 'empty-pane:create:browser',
    kind: 'system',
    label: 'Browser',
    description: 'Open a web page in this pane',
    icon: 'i-lucide-globe',
    paneOpen: true,
    forAnyProject: true,
    search: { fields: { context: 'browser web page url localhost preview' } },
    onSelect: () => openBindingInPaneTarget(source, createBrowserBinding()),
  }
}
/**
 * Lists six rows for each present project, in a fixed order, with the ids kept apart by the
 * project's id. Labels such as “AI agent” are the same for all projects, so the suffix and
 * description have to tell them apart.
 */
export function buildCreateItems(source: PaneTargetPaletteContext): CommandPaletteItem[] {
  const { store, target } = source
  // Names the worktree in the description if one is found for the project, as in “Open a shell in
  // shop, worktree login”. Otherwise the project's name stands alone. The text is fixed when the
  // rows are built.
  const placeOf = (project: Project) => {
    const worktree = findWorktreeHere(store, project)
    return worktree ? `${project.name}, worktree ${worktree}` : project.name
  }
  const inProjects = listPresentProjects(store).flatMap((project): CommandPaletteItem[] => [
    {
      id: `empty-pane:create:terminal:${project.id}`,
      kind: 'system',
      label: 'Project terminal',
      description: `Open a shell in ${placeOf(project)}`,
      suffix: project.name,
      icon: 'i-lucide-terminal',
      paneOpen: true,
      search: createPaletteSearchInfo(project, 'terminal shell project cwd'),
      // The instance is created inside the callback, so selecting the row again asks for a new one
      // instead of sharing the first.
      onSelect: () =>
        openBindingInPaneTarget(source, createShellBindingInstance(createProjectShellBinding(project))),
    },
    {
      id: `empty-pane:create:custom-script:${project.id}`,
      kind: 'script',
      label: 'Custom script',
      description: `Create a script in ${placeOf(project)}`,
      suffix: project.name,
      icon: 'i-lucide-square-terminal',
      search: createPaletteSearchInfo(project, 'custom script command shell'),
      // The folder is looked up on selection: the root of the environment found for the project,
      // or the project's own path if there is none. There is no binding to add here, as the store
      // takes the target and creates the script for it.
      onSelect: () =>
        store.createCustomScriptForPaneTarget(target, findEnvHere(store, project)?.rootPath ?? project.path),
    },
    {
      id: `empty-pane:create:ai:${project.id}`,
      kind: 'ai',
      label: 'AI agent',
      description: `Start an AI agent in ${placeOf(project)}`,
      suffix: project.name,
      icon: 'i-lucide-sparkles',
      paneOpen: true,
      search: createPaletteSearchInfo(project, 'ai agent assistant'),
      // Both the preferred agent and the folder are read on selection, so a preference changed
      // after the rows were built still counts. The folder falls back to the project's path as for
      // custom scripts.
      onSelect: () =>
        openBindingInPaneTarget(
          source,
          createAiBinding(
            store.getPreferredAiPaneAgent(),
            findEnvHere(store, project)?.rootPath ?? project.path,
            `AI · ${project.name}`,
          ),
        ),
    },
    {
      id: `empty-pane:create:git-commit:${project.id}`,
      kind: 'git',
      label: 'Git commit pane',
      description: `Stage and commit changes in ${placeOf(project)}`,
      suffix: project.name,
      icon: 'i-lucide-git-commit-vertical',
      paneOpen: true,
      search: createPaletteSearchInfo(project, 'git commit stage changes'),
      onSelect: () =>
        openBindingInPaneTarget(
          source,
          createGitCommitBinding(project.id, project.path, `Git · ${project.name}`),
        ),
    },
    {
      id: `empty-pane:create:git-tree:${project.id}`,
      kind: 'git',
      label: 'Git tree pane',
      description: `Browse commit history for ${placeOf(project)}`,
      suffix: project.name,
      icon: 'i-lucide-git-graph',
      paneOpen: true,
      search: createPaletteSearchInfo(project, 'git tree graph history branches'),
      onSelect: () =>
        openBindingInPaneTarget(
          source,
          createGitCommitGraphBinding(project.id, project.path, `Git Tree · ${project.name}`),
        ),
    },
    {
      id: `empty-pane:create:library-screenshots:${project.id}`,
      kind: 'library',
      label: 'Library screenshots',
      description: `Open saved screenshots for ${project.name}`,
      suffix: project.name,
      icon: 'i-lucide-library',
      paneOpen: true,
      search: createPaletteSearchInfo(project, 'library screenshots captures'),
      // The filter asks for screenshots of this project. Unlike the row in the library provider,
      // which opens a dedicated tab, this one fills the target.
      onSelect: () =>
        openBindingInPaneTarget(
          source,
          createLibraryContentBinding({
            projectId: project.id,
            label: `Library · ${project.name}`,
            filter: { type: 'screenshot' },
          }),
        ),
    },
  ])
  // The browser row needs a platform with a browser view. It is put before the project rows and
  // appears once, however many projects there are.
  return getActivePlatformAdapter().browserView ? [buildBrowserItem(source), ...inProjects] : inProjects
}
/**
 * Reuses the script rows of the projects provider and passes a function that supplies an id and
 * `onSelect` for each script. The prefix `empty-pane:script:` marks the rows as those for filling
 * a pane.
 */
export function buildPaneScriptItems(source: PaneTargetPaletteContext): CommandPaletteItem[] {
  const { store } = source
  return listPresentProjects(store).flatMap(project =>
    listScriptGroups(store, project).flatMap(group =>
      buildGroupScripts(store, project, group, ({ id: scriptId }) => ({
        id: `empty-pane:script:${scriptId}`,
        // A script binding consists of its kind and the script's id, so no factory is needed.
        onSelect: () => openBindingInPaneTarget(source, { kind: 'script', scriptId }),
      })),
    ),
  )
}
/**
 * Offers a terminal for each script group that has a path. Groups with an empty or absent path are
 * dropped first, since the path is the row's description. `pinned` is copied from the explorer's
 * state at this moment and doesn't follow later changes by itself.
 */
export function buildPanePackageItems(source: PaneTargetPaletteContext): CommandPaletteItem[] {
  const { store } = source
  return listPresentProjects(store).flatMap(project =>
    listScriptGroups(store, project)
      .filter(({ path }) => path)
      .map((group): CommandPaletteItem => ({
        id: `empty-pane:package-terminal:${group.id}`,
        kind: 'package',
        label: `${group.label} terminal`,
        description: group.path,
        suffix: project.name,
        icon: scriptGroupIcon(group.sourceType),
        paneOpen: true,
        pinned: store.state.explorer.pinnedGroupIds.includes(group.id),
        search: createPaletteSearchInfo(project, `package terminal shell ${group.label}`),
        onSelect: () =>
          openBindingInPaneTarget(
            source,
            createShellBindingInstance(createPackageShellBinding(project, group)),
          ),
      })),
  )
}
/** Lists what can be shown in a pane for each repository: the changes in its worktrees, and its latest commits. */
export function buildPaneGitItems(source: PaneTargetPaletteContext): CommandPaletteItem[] {
  const { store } = source
  // Either lookup may have no entry for a project, for instance if no snapshot is stored. The
  // fallbacks then add no rows, and the project's other list is still shown. Worktrees come before
  // commits within each project.
  return listPresentProjects(store).flatMap(project => [
    ...(store.state.git.linkedWorktrees[project.id] ?? []).map(({ branch, path }): CommandPaletteItem => ({
      id: `empty-pane:git:worktree:${project.id}:${path}`,
      kind: 'git',
      label: branch ? branchLabel(branch) : path,
      description: `Open worktree for ${project.name}`,
      suffix: project.name,
      icon: 'i-lucide-split',
      paneOpen: true,
      search: createPaletteSearchInfo(project, `git worktree linked ${branch ?? ''} ${path}`),
      // A worktree without a branch shows its path as the row's label, but its pane is titled with
      // “detached”, as in “Worktree · shop · detached”. The binding gets both the project's path
      // and the worktree's own path, in that order.
      onSelect: () =>
        openBindingInPaneTarget(
          source,
          createGitWorktreeBinding(
            project.id,
            project.path,
            path,
            `Worktree · ${project.name} · ${branch ? branchLabel(branch) : 'detached'}`,
          ),
        ),
    })),
    ...(store.state.git.repoSnapshots[project.id]?.recentCommits ?? []).map(
      ({ sha, shortSha, subject, author }): CommandPaletteItem => ({
        id: `empty-pane:git:commit-diff:${project.id}:${sha}`,
        kind: 'git',
        label: subject,
        description: `Open commit diff for ${shortSha} by ${author}`,
        suffix: `${project.name} · ${shortSha}`,
        icon: 'i-lucide-git-commit-vertical',
        paneOpen: true,
        search: createPaletteSearchInfo(project, `git commit diff history ${subject} ${author} ${sha}`),
        // The full `sha` identifies the commit in the binding and in the row's id. `shortSha` is
        // for display, so it must not replace the full one here.
        onSelect: () =>
          openBindingInPaneTarget(
            source,
            createGitCommitDiffBinding(
              project.id,
              project.path,
              `Commit · ${project.name} · ${shortSha}`,
              sha,
            ),
          ),
      }),
    ),
  ])
}
/**
 * Lists a board for each project, followed by the tasks of those projects. It starts from
 * `orderedProjects`, whereas the other builders take their projects from `listPresentProjects`, so
 * don't assume that both cover the same ones.
 */
export function buildPaneTaskItems(source: PaneTargetPaletteContext): CommandPaletteItem[] {
  const { store } = source
  const { settings, tasks } = store.state
  // Without access to tasks there are no rows at all, not even boards. The check comes before any
  // project or task is listed.
  if (!canReadTasks(settings)) return []
  const projects = orderedProjects(store)
  const boards = projects.map((project): CommandPaletteItem => ({
    id: `empty-pane:task-board:${project.id}`,
    kind: 'task',
    label: `Tasks · ${project.name}`,
    description: 'Task board',
    suffix: project.name,
    icon: 'i-lucide-square-kanban',
    paneOpen: true,
    search: createPaletteSearchInfo(project, 'task board kanban tracker'),
    onSelect: () => openBindingInPaneTarget(source, createTaskBoardBinding(project.id, project.name)),
  }))
  // A status that is missing from the list of statuses is shown by its raw id, so the description
  // is not lost. Task 12 of “shop” gets the context “task#12 12 task shop”, which contains the
  // number both with and without the sign.
  const all = listProjectTaskEntries(store, projects).map(({ project, task }): CommandPaletteItem => ({
    id: `empty-pane:task:${task.id}`,
    kind: 'task',
    label: formatTaskLabel(task),
    description: tasks.statuses.find(({ id }) => id === task.status)?.label ?? task.status,
    suffix: project.name,
    icon: 'i-lucide-circle-dot',
    paneOpen: true,
    search: {
      projectId: project.id,
      fields: { context: `task#${task.number} ${task.number} task ${project.name}` },
    },
    onSelect: () =>
      openBindingInPaneTarget(source, createTaskBinding(project.id, task.id, formatTaskLabel(task))),
  }))
  return [...boards, ...all]
}
export function buildPaneAutomationItems(source: PaneTargetPaletteContext): CommandPaletteItem[] {
  const { store, target } = source
  const fresh = listPresentProjects(store).map((project): CommandPaletteItem => ({
    id: `empty-pane:automation:new:${project.id}`,
    kind: 'automation',
    label: 'New automation',
    description: `Create an automation for ${project.name}`,
    suffix: project.name,
    icon: 'i-lucide-workflow',
    paneOpen: true,
    search: createPaletteSearchInfo(project, 'automation flow create new editor'),
    // There is no automation id to bind yet, so the store gets the project and the target and does
    // both steps.
    onSelect: () => store.createAutomationInPaneTarget(project.id, target),
  }))
  // Automations are kept in one list for all projects, so each has to find its own project. One
  // whose project is not found is left out, because the suffix and the search info need the
  // project's name and path.
  const known = store.state.data.automations.flatMap(({ id, name, projectId }): CommandPaletteItem[] => {
    const project = store.getProjectById(projectId)
    if (!project) return []
    return [
      {
        id: `empty-pane:automation:editor:${id}`,
        kind: 'automation',
        label: name,
        description: 'Open automation editor',
        suffix: project.name,
        icon: 'i-lucide-workflow',
        paneOpen: true,
        search: createPaletteSearchInfo(project, `automation editor flow ${name}`),
        onSelect: () => openBindingInPaneTarget(source, createAutomationBinding(id, projectId, name)),
      },
    ]
  })
  // Rows for creating come first, then the existing automations in the order of the store.
  return [...fresh, ...known]
}
