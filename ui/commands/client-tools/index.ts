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

export const appAiClientToolCatalog: readonly ClientTool<ClientToolContext>[] = wrapClientTools(
  CLIENT_TOOLS.map(tool => ({ ...tool, ...actions[tool.name] })),
)
const byName = new Map(appAiClientToolCatalog.map(tool => [tool.name, tool]))
export const findClientTool = (name: string): ClientTool<ClientToolContext> | null => byName.get(name) ?? null
