/*
 * Builds the tools with which an agent opens Git, AI and custom script panes. `forProject` finds
 * the project named in the input and passes it to an opener, while `inTab` hands `openIn` two
 * runner methods, one for a given tab and one for the active tab. `addToTab` does the same for a
 * binding that is already built. An opener resolves to a pane address or null, which the handler
 * turns into the `targets` of its result. The custom script tool stands apart, because it only
 * starts a prompt.
 */
import type { Project } from '@shared/contract/workspace.ts'
import { createAiBinding, createGitCommitBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { type Fields, textOf } from '@/model/ai/tool-values.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ToolAction } from '@/store/assistant/client-tool-context.ts'
import {
  targetActiveTab,
  findInputPane,
  findProject,
  gitAndTab,
  targetInputPane,
  targetInputTab,
  openIn,
  paneTargets,
} from './shared.ts'

type Kind = 'ai' | 'gitCommit' | 'gitCommitGraph'
/**
 * Null is a permitted outcome, so handlers pass the address to `paneTargets` and don't read its
 * fields themselves.
 */
type Opened = Promise<PaneAddress | null>

/** Creates a tool that opens a pane for a project. `field` names the pane in the tool's result. */
const forProject = (
  field: 'opened' | 'added',
  kind: Kind,
  open: (runner: Velmora, project: Project, input: Fields) => Opened,
): ToolAction => ({
  activityTargets: kind === 'ai' ? targetActiveTab : gitAndTab,
  async handler(input, { runner }) {
    const project = findProject(runner, input)
    const pane = await open(runner, project, input)
    // The key is computed: `field` 'added' with kind 'ai' and project `p` gives `added: {
    // projectId: 'p', kind: 'ai' }` beside the targets.
    return { targets: paneTargets(pane), [field]: { projectId: project.id, kind } }
  },
})
/** Creates a tool that opens a new pane in the tab with the given id, or else in the active one. */
const inTab = (
  kind: Kind,
  inPane: 'newGitCommitPaneInPane' | 'newGitCommitGraphPaneInPane',
  inActiveTab: 'newGitCommitPaneInActiveTab' | 'newGitCommitGraphPaneInActiveTab',
): ToolAction => ({
  activityTargets: targetInputTab,
  async handler(input, { runner }) {
    const pane = await openIn(input, runner, runner[inPane], runner[inActiveTab])
    return { created: { kind }, targets: paneTargets(pane) }
  },
})
/** Opens a project's pane in the tab with the given id, or else in the active one. */
const addToTab = (input: Fields, runner: Velmora, binding: PaneBinding) =>
  openIn(
    input,
    runner,
    (tabId, paneId) =>
      runner.openPane({
        binding,
        placement: { mode: 'paneTarget', target: { tabId, paneId: paneId || undefined } },
      }),
    () => runner.openPane({ binding, placement: { mode: 'activeTab' } }),
  )

/**
 * Tools with the field 'opened' use a dedicated tab and don't look at the rest of the input. Those
 * with 'added' pass the input on, so a tab id in it takes precedence over the active tab.
 */
export const projectPaneTools = {
  new_ai_pane_for_project: forProject('opened', 'ai', (runner, { name, path }) =>
    runner.openAiPaneInDedicatedTab(runner.getPreferredAiPaneAgent(), path, name),
  ),
  add_ai_pane_to_active_tab: forProject('added', 'ai', (runner, { name, path }, input) =>
    addToTab(input, runner, createAiBinding(runner.getPreferredAiPaneAgent(), path, name)),
  ),
  open_git_commit_pane_for_project: forProject('opened', 'gitCommit', (runner, { id, name, path }) =>
    runner.openGitCommitPaneInDedicatedTab(id, path, `Git · ${name}`),
  ),
  add_git_commit_pane_to_active_tab_for_project: forProject(
    'added',
    'gitCommit',
    (runner, { id, name, path }, input) =>
      addToTab(input, runner, createGitCommitBinding(id, path, `Git · ${name}`)),
  ),
  open_git_commit_graph_for_project: forProject('opened', 'gitCommitGraph', (runner, { id, name, path }) =>
    runner.openGitCommitGraphPaneInDedicatedTab(id, path, `Git Tree · ${name}`),
  ),
} satisfies Record<string, ToolAction>

export const newPaneTools = {
  new_custom_script_prompt: {
    // Makes the same test of `pane_id` as the handler, so the reported target and the place of the
    // prompt agree.
    activityTargets: (input, context) =>
      textOf(input.pane_id) ? targetInputPane(input, context) : targetActiveTab(input, context),
    handler(input, { runner }) {
      if (!textOf(input.pane_id)) {
        // The call isn't awaited and gives no pane address, which is why the result says
        // `prompted` and has no targets.
        runner.createCustomScriptInActiveTab()
        return { prompted: true }
      }
      const { paneId, tabId } = findInputPane(runner, input)
      runner.createCustomScriptInPane(tabId, paneId)
      return { prompted: { tabId, paneId } }
    },
  },
  new_git_commit_pane_in_active_tab: inTab(
    'gitCommit',
    'newGitCommitPaneInPane',
    'newGitCommitPaneInActiveTab',
  ),
  new_git_commit_graph_pane_in_active_tab: inTab(
    'gitCommitGraph',
    'newGitCommitGraphPaneInPane',
    'newGitCommitGraphPaneInActiveTab',
  ),
} satisfies Record<string, ToolAction>
