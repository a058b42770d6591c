/*
 * Lets an agent list and open tabs, scripts, automations, templates, worktrees and commits. The
 * listing tools return the ids, paths and SHAs that the opening tools take, and an unknown one is
 * answered with an error that mostly names the listing tool to call. The opening itself is left to
 * the runner. Where it returns a pane, the pane's address goes back as the target, so that the
 * page can show where the tool was at work.
 */
import type { Project } from '@shared/contract/workspace.ts'
import { EXPLORER_TREE_IDS } from '@shared/explorer-trees.ts'
import { textOf } from '@/model/ai/tool-values.ts'
import { EXPLORER_TREES, isExplorerTreeAvailable } from '@/model/explorer/explorer-trees.ts'
import { listAvailableWorkspaceTemplates } from '@/model/workspace/templates.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import type { ToolAction } from '@/store/assistant/client-tool-context.ts'
import {
  targetActiveTab,
  findInputTab,
  findProject,
  gitAndTab,
  targetInputTab,
  paneTargets,
  requireOneOf,
  requireText,
} from './shared.ts'

/**
 * The shortest start of a SHA that is searched for. With three characters, such as "abc", no
 * commit is looked up.
 */
const MIN_SHA = 4
const PLACEMENTS = ['active_tab', 'dedicated_tab'] as const
/**
 * Without a placement, a dedicated tab is used, so the active one stays as it is. Any other text
 * than the two placements throws.
 */
export const placementOf = (input: Record<string, unknown>): (typeof PLACEMENTS)[number] =>
  textOf(input.placement) ? requireOneOf(input, 'placement', PLACEMENTS) : 'dedicated_tab'

/**
 * Flattens a project's groups into one list, in which each script carries its group and project. A
 * script's own content is shown instead of its command whenever it is set, even if it is empty.
 */
const scriptsOf = ({ id: projectId, name, scriptGroups }: Project) =>
  scriptGroups.flatMap(({ label: group, scripts }) =>
    scripts.map(({ command, id, label, scriptContent }) => ({
      id,
      label,
      command: scriptContent ?? command,
      group,
      projectId,
      projectName: name,
    })),
  )

export const tabTools = {
  list_workspace_tabs: {
    handler: (_, { runner }) => ({
      tabs: runner.state.tabs.map(({ dirty, id, kind, readOnly, spaceProjectId }) => ({
        id,
        name: runner.getTabLabel(id),
        kind,
        active: id === runner.state.activeTabId,
        readOnly,
        dirty,
        projectId: spaceProjectId ?? null,
      })),
    }),
  },
  activate_workspace_tab: {
    activityTargets: targetInputTab,
    handler(input, { runner }) {
      // Needed because findInputTab falls back to the active tab. Without this line, a call
      // without tab_id would report success for the tab that is already open.
      requireText(input, 'tab_id')
      const { id } = findInputTab(runner, input)
      runner.activateTab(id)
      return { activated: id }
    },
  },
  switch_stack_tab: {
    activityTargets: targetActiveTab,
    handler(input, { runner }) {
      const direction = requireOneOf(input, 'direction', ['left', 'right'])
      runner.switchStackTab(direction)
      return { switched: direction }
    },
  },
  set_explorer_panel: {
    // The panel is passed on as given, since only the handler checks it.
    activityTargets: ({ panel }) => [{ kind: 'explorer', panel: textOf(panel) || null }],
    handler(input, { runner }) {
      const panel = requireOneOf(input, 'panel', EXPLORER_TREE_IDS)
      // Both conditions are needed: the saved settings must allow the panel, and the explorer must
      // currently list it.
      const isShown =
        isExplorerTreeAvailable(panel, runner.state.settings) && runner.explorerPanels.value.includes(panel)
      if (!isShown) {
        // Relies on EXPLORER_TREES having an entry for every id in EXPLORER_TREE_IDS. An id
        // without one would fail here with a TypeError instead of the message below.
        const { label } = EXPLORER_TREES.find(({ value }) => value === panel)!
        throw new Error(`The ${label} panel is not currently shown in the project explorer.`)
      }
      runner.setExplorerActivePanel(panel)
      return { panel }
    },
  },
  list_scripts: {
    handler(input, { runner }) {
      // An unknown project id throws. An empty list therefore means that there are no scripts, not
      // that the id was wrong.
      const projects = textOf(input.project_id) ? [findProject(runner, input)] : runner.state.data.projects
      return { scripts: projects.flatMap(scriptsOf) }
    },
  },
  open_script: {
    activityTargets: targetActiveTab,
    async handler(input, { runner }) {
      const id = requireText(input, 'script_id')
      // Checked before opening, so a wrong id gives the agent a hint on what to call.
      if (!runner.getScriptById(id)) throw new Error(`Unknown script: ${id}. Call list_scripts first.`)
      return {
        targets: paneTargets(await runner.openScriptInDedicatedTab(id, { inCheckout: true })),
        opened: id,
      }
    },
  },
  list_automations: {
    handler(input, { runner }) {
      // Stays an empty string without a project id, which the filter below takes as "all
      // projects".
      const projectId = textOf(input.project_id) && findProject(runner, input).id
      const { automations } = runner.state.data
      // Only the number of nodes is returned, not the graph itself, which keeps the answer short.
      return {
        automations: automations
          .filter(automation => !projectId || automation.projectId === projectId)
          .map(({ enabled, graph, id, name, projectId: owner, updatedAt }) => ({
            id,
            name,
            projectId: owner,
            enabled,
            nodeCount: graph.nodes.length,
            updatedAt,
          })),
      }
    },
  },
  open_automation: {
    activityTargets: targetActiveTab,
    async handler(input, { runner }) {
      const automationId = requireText(input, 'automation_id')
      // Translates the tool's placement into the runner's own names. The result below uses these
      // names, too: "active_tab" comes back as "activeTab".
      const openTarget = placementOf(input) === 'active_tab' ? 'activeTab' : 'dedicated'
      const pane = await runner.openAutomationPane(automationId, openTarget)
      // Unlike for scripts, the id isn't looked up beforehand. That the runner returns no pane is
      // taken as the sign that the automation doesn't exist.
      if (!pane) throw new Error(`Unknown automation: ${automationId}. Call list_automations first.`)
      return { targets: paneTargets(pane), opened: { automationId, openTarget } }
    },
  },
  list_workspace_templates: {
    handler: (_, { runner }) => ({
      templates: listAvailableWorkspaceTemplates(runner.state, isRemoteControlClient()).map(
        ({ description, id, name }) => ({ id, name, description }),
      ),
    }),
  },
  open_apply_template_prompt: {
    activityTargets: targetActiveTab,
    handler(input, { runner }) {
      const templateId = textOf(input.template_id) || null
      // This is the same list as in list_workspace_templates, with the same check for a remote
      // client, so each id listed there is accepted here while the list stays the same.
      const known = listAvailableWorkspaceTemplates(runner.state, isRemoteControlClient())
      if (templateId && !known.some(({ id }) => id === templateId))
        throw new Error(`Unknown template: ${templateId}. Call list_workspace_templates first.`)
      // Null asks without a template chosen beforehand. The result says only that the person was
      // prompted, not that a template was applied.
      runner.promptApplyTemplate(templateId)
      return { prompted: true, templateId }
    },
  },
  list_git_navigation_targets: {
    handler(input, { runner }) {
      const { data, git } = runner.state
      const projects = textOf(input.project_id) ? [findProject(runner, input)] : data.projects
      // A project without a snapshot still appears, with a null branch and no commits. An agent
      // can't tell this from a repository whose snapshot has no recent commits, except by the
      // branch.
      return {
        projects: projects.map(({ id, name, path }) => ({
          projectId: id,
          name,
          path,
          branch: git.repoSnapshots[id]?.summary.branch ?? null,
          commits: (git.repoSnapshots[id]?.recentCommits ?? []).map(({ author, sha, subject }) => ({
            sha,
            subject,
            author,
          })),
          worktrees: (git.linkedWorktrees[id] ?? []).map(({ branch, dirty, path: folder }) => ({
            path: folder,
            branch,
            dirty,
          })),
        })),
      }
    },
  },
  open_git_worktree_pane_for_project: {
    activityTargets: gitAndTab,
    async handler(input, { runner }) {
      const project = findProject(runner, input)
      const wanted = requireText(input, 'worktree_path')
      const known = runner.state.git.linkedWorktrees[project.id] ?? []
      // The path must match exactly, so it should be passed as listed. Even a trailing slash makes
      // it unknown.
      const worktree = known.find(({ path }) => path === wanted)
      if (!worktree) throw new Error(`Unknown worktree: ${wanted}. Call list_git_navigation_targets first.`)
      const { branch, displayName, path: worktreePath } = worktree
      // The last argument is the first of display name, branch and path that is set, so a worktree
      // with neither name nor branch gets its path.
      const pane = await runner.openGitWorktreePaneInDedicatedTab(
        project.id,
        project.path,
        worktreePath,
        displayName ?? branch ?? worktreePath,
      )
      return { targets: paneTargets(pane), opened: { projectId: project.id, worktreePath } }
    },
  },
  open_git_commit_diff_for_project: {
    activityTargets: gitAndTab,
    async handler(input, { runner }) {
      const project = findProject(runner, input)
      // Lowercased because startsWith below is case-sensitive: "ABCD12" then finds a commit whose
      // SHA begins with "abcd12".
      const wanted = requireText(input, 'commit_sha').toLowerCase()
      const commits = runner.state.git.repoSnapshots[project.id]?.recentCommits ?? []
      // Only the recent commits of the snapshot are searched, so an older commit counts as unknown
      // even with its full SHA.
      const found = wanted.length < MIN_SHA ? [] : commits.filter(({ sha }) => sha.startsWith(wanted))
      const [commit] = found
      if (!commit) throw new Error(`Unknown commit: ${wanted}. Call list_git_navigation_targets first.`)
      // Guessing could open the wrong diff. If two SHAs begin with "abcd1" and "abcd2", "abcd"
      // ends here, while "abcd1" finds one commit.
      if (found.length > 1) throw new Error(`Several commits begin with ${wanted}. Give more of the SHA.`)
      const { sha: commitSha, subject } = commit
      const pane = await runner.openGitCommitDiffPaneInDedicatedTab(
        project.id,
        project.path,
        subject,
        commitSha,
      )
      return { targets: paneTargets(pane), opened: { projectId: project.id, commitSha } }
    },
  },
  new_ai_worktree_pane: {
    activityTargets: targetActiveTab,
    async handler(input, { runner }) {
      const placement = placementOf(input)
      const pane = await (placement === 'active_tab'
        ? runner.newAiWorktreePaneInActiveTab()
        : runner.newAiWorktreePaneInDedicatedTab())
      // Returns the placement that was used, so a call without one reports "dedicated_tab".
      return { created: { kind: 'aiWorktree', placement }, targets: paneTargets(pane) }
    },
  },
} satisfies Record<string, ToolAction>
