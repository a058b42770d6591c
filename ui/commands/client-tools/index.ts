import { CLIENT_TOOLS, type ClientToolName } from '@shared/assistant/client-tools.ts'
import type { ClientTool } from '@/model/assistant/client-tool.ts'
import type { ClientToolContext, ToolAction } from '@/store/assistant/client-tool-context.ts'
import { wrapClientTools } from '@/store/assistant/client-tool-targets.ts'
import { automationTools } from './automations.ts'
import { paletteTools } from './command-palette.ts'
import { copyPatternTools } from './copy-patterns.ts'
import { environmentTools } from './environments.ts'
import { gitTools, pullRequestTools } from './git.ts'
import { variableTools } from './global-variables.ts'
import { dashboardTools, templateTools } from './layouts.ts'
import { navigationTools } from './navigation.ts'
import { newPaneTools, projectPaneTools } from './pane-openers.ts'
import { paneTools } from './panes.ts'
import { runnableTools } from './runnable.ts'
import { settingsTools } from './settings.ts'
import { shortcutTools } from './shortcuts.ts'
import { tabTools } from './tabs.ts'
import { taskTools } from './tasks.ts'

const actions: Readonly<Record<ClientToolName, ToolAction>> = {
  ...navigationTools,
  ...dashboardTools,
  ...projectPaneTools,
  ...tabTools,
  ...paneTools,
  ...runnableTools,
  ...newPaneTools,
  ...automationTools,
  ...copyPatternTools,
  ...gitTools,
  ...pullRequestTools,
  ...environmentTools,
  ...variableTools,
  ...templateTools,
  ...paletteTools,
  ...settingsTools,
  ...shortcutTools,
  ...taskTools,
}

/** Beginnings of the names of tools that only read something or change what is shown. */
const SHOWS =
  /^(?:activate_workspace_tab$|(?:add|exit|focus|get|list|new|open|preview|prompt|search|split|switch|toggle)_)/
/** Other tools that never ask: they run nothing, and what they change can be undone. Any tool that isn't listed here asks. */
const HARMLESS: ReadonlySet<ClientToolName> = new Set([
  'create_automation',
  'create_task',
  'modify_automation_graph',
  'refresh_git_project',
  'rename_automation',
  'rename_env',
  'reset_keyboard_shortcut',
  'save_dashboard',
  'set_explorer_panel',
  'set_git_worktree_copy_patterns',
  'set_task_relations',
])

const appAiClientToolCatalog: readonly ClientTool<ClientToolContext>[] = wrapClientTools(
  CLIENT_TOOLS.map(tool => ({
    ...tool,
    ...actions[tool.name],
    destructive: !SHOWS.test(tool.name) && !HARMLESS.has(tool.name),
  })),
)
const byName = new Map(appAiClientToolCatalog.map(tool => [tool.name, tool]))
export const findClientTool = (name: string): ClientTool<ClientToolContext> | null => byName.get(name) ?? null
