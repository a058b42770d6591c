import { textOf } from '@/model/ai/tool-values.ts'
import { DEFAULT_DASHBOARD_ICON } from '@/model/workspace/state.ts'
import type { ToolAction } from '@/store/assistant/client-tool-context.ts'
import {
  targetActiveTab,
  findInputTab,
  targetInputTab,
  requireText,
  settingsTab,
  tabTargets,
} from './shared.ts'

export const dashboardTools = {
  list_dashboards: {
    handler: (_, { runner }) => ({
      dashboards: runner.state.data.dashboards.map(({ attachedProjectId, icon, id, name }) => ({
        id,
        name,
        icon,
        projectId: attachedProjectId,
      })),
    }),
  },
  open_dashboard: {
    activityTargets: targetActiveTab,
    handler(input, { runner }) {
      const id = requireText(input, 'dashboard_id')
      if (!runner.state.data.dashboards.some(known => known.id === id))
        throw new Error(`Unknown dashboard: ${id}. Call list_dashboards first.`)
      return { opened: id, targets: tabTargets(runner.openDashboard(id)) }
    },
  },
  prompt_save_dashboard: {
    activityTargets: targetActiveTab,
    handler(_, { runner }) {
      runner.promptSaveDashboard()
      return { prompted: true }
    },
  },
  save_dashboard: {
    activityTargets: targetActiveTab,
    async handler(input, { runner }) {
      const name = requireText(input, 'name')
      const { dashboardId } = findInputTab(runner, {})
      const saved = runner.state.data.dashboards.find(({ id }) => id === dashboardId)
      const icon =
        textOf(input.icon).replace(/^i-lucide-/, 'lucide:') || saved?.icon || DEFAULT_DASHBOARD_ICON
      // A new name creates another dashboard. Otherwise, the tab's current dashboard would be renamed and replaced.
      const asNew = saved?.name.toLowerCase() !== name.toLowerCase()
      if (!(await runner.saveDashboard(name, icon, saved?.attachedProjectId, asNew)))
        throw new Error('The active tab has nothing to save. Call list_workspace_panes first.')
      return { saved: { name, icon } }
    },
  },
} satisfies Record<string, ToolAction>

export const templateTools = {
  open_save_template_prompt: {
    activityTargets: targetInputTab,
    handler(input, { runner }) {
      const { id: tabId } = findInputTab(runner, input)
      runner.promptSaveTemplate(tabId)
      return { prompted: { tabId } }
    },
  },
  open_manage_templates: {
    activityTargets: settingsTab('templates'),
    handler(_, { runner }) {
      runner.openSettings('templates')
      return { opened: true }
    },
  },
} satisfies Record<string, ToolAction>
