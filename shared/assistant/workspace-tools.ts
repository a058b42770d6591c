/*
 * Tool specs for moving around the workspace: tabs, panes, dashboards, scripts, automations,
 * templates and the command palette. The lists are constant data, checked against ClientToolSpec
 * while their names stay literal types. Listing tools supply the ids that the opening, focusing
 * and running tools take, so a call by id normally follows a list call. Tools that name no target
 * work on whatever is active or focused at that moment, which makes their result depend on earlier
 * calls that switched tabs or panes. The explorer panel names come from a shared constant, so that
 * choice follows the explorer's own list.
 */
import { EXPLORER_TREE_IDS } from '../explorer-trees.ts'
import { DIRECTION, NUMBER, PANE_INPUT, PLACEMENT, TEXT, type ClientToolSpec } from './tool-spec.ts'

/**
 * Lets a tool that adds a pane to the active tab aim at a different tab instead. It is optional
 * wherever it is used, so leaving it out keeps the active tab as the target. A typical chain is
 * new_workspace first, then its tab id passed to several pane tools, so that they all land in the
 * same tab even if the user switches away meanwhile. The spread makes a separate object, so the
 * hint does not show up on the other text arguments. Tools that accept any tab, the active one
 * included, use plain TEXT for "tab_id".
 */
const OTHER_TAB = { ...TEXT, description: 'Another tab than the active one, as new_workspace names it.' }

/**
 * Entries without "properties" take no arguments, so code that reads this list must cope with both
 * "properties" and "required" being undefined. PANE_INPUT has no "required", hence focus_pane or
 * stop_pane can be called with nothing and then means the focused pane. split_pane repeats the
 * pane and tab ids because its own "properties" would replace a spread one. Its directions name
 * the layout, not the dividing line: horizontal puts the panes side by side. DIRECTION offers four
 * ways for moving between panes, while stack tabs lie in a row and so list only left and right.
 */
export const WORKSPACE_TOOLS = [
  {
    name: 'open_settings',
    description: 'Open the Orvo settings modal, optionally on a given tab or settings row.',
    properties: {
      tab: { ...TEXT, description: 'Such as "terminal" or "appearance".' },
      field: { ...TEXT, description: 'The id of one row, as list_settings gives it.' },
    },
  },
  {
    name: 'open_command_palette',
    description: 'Open the command palette, optionally prefilled with a search query.',
    properties: { query: TEXT },
  },
  {
    name: 'focus_pane_direction',
    description: 'Move keyboard focus to the neighbouring pane in the given direction.',
    properties: { direction: DIRECTION },
    required: ['direction'],
  },
  {
    name: 'new_ai_pane_in_active_tab',
    description: 'Open a new AI assistant pane inside the active workspace tab.',
    properties: { tab_id: OTHER_TAB },
  },
  {
    name: 'new_terminal_in_active_tab',
    description: 'Open a new terminal pane inside the active workspace tab.',
    properties: { tab_id: OTHER_TAB },
  },
  {
    name: 'new_workspace',
    description: 'Create and switch to a brand-new empty workspace tab.',
  },
  {
    name: 'close_current_tab',
    description: 'Close the active workspace tab. Destructive — prompts the user first.',
  },
  {
    name: 'run_all_in_active_tab',
    description: 'Start every runnable pane inside the active tab.',
  },
  {
    name: 'list_projects',
    description: 'List loaded projects with their stable ids, names, and filesystem paths.',
  },
  {
    name: 'list_dashboards',
    description: 'List saved dashboards with their stable ids and display names.',
  },
  {
    name: 'open_dashboard',
    description: 'Open a saved dashboard layout by id.',
    properties: { dashboard_id: TEXT },
    required: ['dashboard_id'],
  },
  {
    name: 'prompt_save_dashboard',
    description: 'Open the save-dashboard prompt for the active tab so the user can name + confirm.',
  },
  {
    name: 'save_dashboard',
    description: 'Persist the active tab directly as a named dashboard, skipping the prompt.',
    properties: { name: TEXT, icon: { ...TEXT, description: 'Such as "lucide:rocket".' } },
    required: ['name'],
  },
  {
    name: 'new_ai_pane_for_project',
    description: 'Open a new AI assistant pane in a dedicated tab scoped to the given project.',
    properties: { project_id: TEXT },
    required: ['project_id'],
  },
  {
    name: 'add_ai_pane_to_active_tab',
    description: 'Add a new AI assistant pane to the active workspace tab, scoped to the given project.',
    properties: { project_id: TEXT, tab_id: OTHER_TAB },
    required: ['project_id'],
  },
  {
    name: 'open_git_commit_pane_for_project',
    description: 'Open the Git commit pane in a dedicated tab for the given project.',
    properties: { project_id: TEXT },
    required: ['project_id'],
  },
  {
    name: 'add_git_commit_pane_to_active_tab_for_project',
    description: 'Add the Git commit pane to the active workspace tab for the given project.',
    properties: { project_id: TEXT, tab_id: OTHER_TAB },
    required: ['project_id'],
  },
  {
    name: 'open_git_commit_graph_for_project',
    description: 'Open the Git commit-graph pane in a dedicated tab for the given project.',
    properties: { project_id: TEXT },
    required: ['project_id'],
  },
  {
    name: 'list_workspace_tabs',
    description: 'List open workspace tabs with active/read-only/dirty flags.',
  },
  {
    name: 'activate_workspace_tab',
    description: 'Switch to an open workspace tab by id.',
    properties: { tab_id: TEXT },
    required: ['tab_id'],
  },
  {
    name: 'switch_stack_tab',
    description: 'Switch the active pane-stack tab left or right.',
    properties: { direction: { type: 'string', enum: ['left', 'right'] } },
    required: ['direction'],
  },
  {
    name: 'set_explorer_panel',
    description: 'Switch the project explorer to a named panel.',
    properties: { panel: { type: 'string', enum: EXPLORER_TREE_IDS } },
    required: ['panel'],
  },
  {
    name: 'list_scripts',
    description: 'List known project scripts/scripts, optionally scoped to one project.',
    properties: { project_id: TEXT },
  },
  {
    name: 'open_script',
    description: 'Open a known script/script in a dedicated workspace tab.',
    properties: { script_id: TEXT },
    required: ['script_id'],
  },
  {
    name: 'list_automations',
    description: 'List saved automations, optionally scoped to one project.',
    properties: { project_id: TEXT },
  },
  {
    name: 'open_automation',
    description: 'Open a saved automation pane in the active or a dedicated tab.',
    properties: { automation_id: TEXT, placement: PLACEMENT },
    required: ['automation_id'],
  },
  {
    name: 'list_workspace_templates',
    description: 'List reusable workspace templates.',
  },
  {
    name: 'open_apply_template_prompt',
    description: 'Open the apply-template prompt, optionally preselecting a template.',
    properties: { template_id: TEXT },
  },
  {
    name: 'list_git_navigation_targets',
    description: 'List loaded Git commit-diff and worktree navigation targets.',
    properties: { project_id: TEXT },
  },
  {
    name: 'open_git_worktree_pane_for_project',
    description: 'Open a linked Git worktree review pane for a project.',
    properties: { project_id: TEXT, worktree_path: TEXT },
    required: ['project_id', 'worktree_path'],
  },
  {
    name: 'open_git_commit_diff_for_project',
    description: 'Open a recent commit diff pane by full or short SHA.',
    properties: { project_id: TEXT, commit_sha: TEXT },
    required: ['project_id', 'commit_sha'],
  },
  {
    name: 'new_ai_worktree_pane',
    description: 'Open a new AI worktree session in the active or a dedicated tab.',
    properties: { placement: PLACEMENT },
  },
  {
    name: 'list_workspace_panes',
    description: 'List terminal panes in the active or requested workspace tab.',
    properties: { tab_id: TEXT },
  },
  {
    name: 'focus_pane',
    description: 'Focus a pane in the active or requested workspace tab.',
    ...PANE_INPUT,
  },
  {
    name: 'toggle_pane_fullscreen',
    description: 'Toggle fullscreen for a pane in the active or requested tab.',
    ...PANE_INPUT,
  },
  {
    name: 'exit_pane_fullscreen',
    description: 'Exit pane fullscreen mode if it is currently active.',
  },
  {
    name: 'split_pane',
    description: 'Split a pane horizontally or vertically.',
    properties: {
      direction: {
        type: 'string',
        enum: ['horizontal', 'vertical'],
        description: 'Horizontal puts the new pane beside it, vertical below it.',
      },
      pane_id: TEXT,
      tab_id: TEXT,
    },
    required: ['direction'],
  },
  {
    name: 'close_pane',
    description: 'Close a pane in the active or requested workspace tab.',
    ...PANE_INPUT,
  },
  {
    name: 'run_pane',
    description: 'Start the runnable process in a pane.',
    ...PANE_INPUT,
  },
  {
    name: 'restart_pane',
    description: 'Restart the runnable process in a pane.',
    ...PANE_INPUT,
  },
  {
    name: 'stop_pane',
    description: 'Stop the running process owned by a pane.',
    ...PANE_INPUT,
  },
  {
    name: 'run_script',
    description: 'Open a script pane if needed, then start that script.',
    properties: { script_id: TEXT },
    required: ['script_id'],
  },
  {
    name: 'restart_script',
    description: 'Open a script pane if needed, then restart that script.',
    properties: { script_id: TEXT },
    required: ['script_id'],
  },
  {
    name: 'stop_script',
    description: 'Stop an already-open script pane without opening a new one.',
    properties: { script_id: TEXT },
    required: ['script_id'],
  },
  {
    name: 'restart_all_in_active_tab',
    description: 'Restart every running pane in the active tab.',
  },
  {
    name: 'stop_all_in_active_tab',
    description: 'Stop every running pane in the active tab.',
  },
  {
    name: 'new_custom_script_prompt',
    description: 'Open the custom-script prompt in the active tab or beside a pane.',
    ...PANE_INPUT,
  },
  {
    name: 'new_git_commit_pane_in_active_tab',
    description: 'Add a Git commit pane to the active workspace tab.',
    properties: { tab_id: OTHER_TAB },
  },
  {
    name: 'new_git_commit_graph_pane_in_active_tab',
    description: 'Add a Git commit graph pane to the active workspace tab.',
    properties: { tab_id: OTHER_TAB },
  },
] as const satisfies readonly ClientToolSpec[]

/**
 * Palette use takes two steps: search_command_palette returns item ids, and
 * activate_command_palette_item takes one of them. The search may begin with "search_" because it
 * changes nothing; activation can trigger whatever the item does, so its name must not get a
 * read-only prefix. Its description calls it a fallback, which steers the model to a tool with a
 * checked schema when one exists. "limit" is an integer without bounds here, so the schema alone
 * does not stop zero or a negative number. Both search arguments are optional, and so is the tab
 * of the save prompt, whereas activation cannot go without an id.
 */
export const TEMPLATE_AND_PALETTE_TOOLS = [
  {
    name: 'open_save_template_prompt',
    description: 'Open the save-template prompt for a workspace tab.',
    properties: { tab_id: TEXT },
  },
  {
    name: 'open_manage_templates',
    description: 'Open the workspace-template management settings.',
  },
  {
    name: 'search_command_palette',
    description: 'Search activatable command-palette items and return matching item ids.',
    properties: { query: TEXT, limit: NUMBER },
  },
  {
    name: 'activate_command_palette_item',
    description: 'Activate a command-palette item by id. Use only as a fallback when no direct tool fits.',
    properties: { item_id: TEXT },
    required: ['item_id'],
  },
] as const satisfies readonly ClientToolSpec[]
