import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { palette } from '../palette/palette-store.ts'
import { textOf } from '@/model/ai/tool-values.ts'
import { confirmationDetails, withTechnicalInput } from '@/model/assistant/client-tool.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { isOffered } from '@/settings/offered.ts'
import { resolveSettingsSectionAlias } from '@/settings/settings-section-alias.ts'
import { settingsTabs } from '@/settings/settings-tabs.ts'
import type { ToolAction } from '@/store/assistant/client-tool-context.ts'
import {
  targetActiveTab,
  targetInputTab,
  findInputTab,
  isRunning,
  openIn,
  paneTargets,
  requireOneOf,
  tabTargets,
} from './shared.ts'

/** Finds a settings page by its id or its label, because agents use either. */
function findSettingsTab(wanted: string): string | null {
  if (!wanted) return null
  const id = resolveSettingsSectionAlias(wanted)
  const name = wanted.toLowerCase()
  const offered = settingsTabs.filter(({ value }) => isOffered('page', value))
  const tab =
    offered.find(({ value }) => value === id) ??
    offered.find(({ label, value }) => value === name || label.toLowerCase() === name)
  if (tab) return tab.value
  throw new Error(
    `There is no settings tab "${wanted}". The tabs are: ${offered.map(({ value }) => value).join(', ')}.`,
  )
}

export const navigationTools = {
  open_settings: {
    activityTargets: ({ tab }) => [{ kind: 'settings', tab: textOf(tab) || null }],
    async handler(input, { runner }) {
      const field = resolveSettingsSectionAlias(textOf(input.field))
      const tab = findSettingsTab(textOf(input.tab) || field.split('.')[0]!)
      const targets = [{ kind: 'settings', tab }]
      if (field) return { opened: true, tab, field, revealed: await runner.openSettingsAt(field), targets }
      runner.openSettings(tab)
      return { opened: true, tab, targets }
    },
  },
  open_command_palette: {
    activityTargets: targetActiveTab,
    handler(input) {
      const query = textOf(input.query)
      palette.openPalette(query)
      return { opened: true, query }
    },
  },
  focus_pane_direction: {
    activityTargets: targetActiveTab,
    handler(input, { runner }) {
      const direction = requireOneOf(input, 'direction', ['left', 'right', 'up', 'down'])
      runner.focusPaneInDirection(direction)
      return { focused: direction }
    },
  },
  new_ai_pane_in_active_tab: {
    activityTargets: targetInputTab,
    async handler(input, { runner }) {
      const pane = await openIn(input, runner, runner.newAiPaneInPane, runner.newAiPaneInActiveTab)
      return { created: !!pane, targets: paneTargets(pane) }
    },
  },
  new_terminal_in_active_tab: {
    activityTargets: targetInputTab,
    async handler(input, { runner }) {
      const pane = await openIn(input, runner, runner.newTerminalInPane, runner.newTerminalInActiveTab)
      if (!pane) throw new Error('There is no project here for a terminal. Call list_projects first.')
      return { created: true, targets: paneTargets(pane) }
    },
  },
  new_workspace: {
    activityTargets: targetActiveTab,
    handler(_, { runner }) {
      const tab = runner.newWorkspace()
      return { created: true, ...tab, targets: tabTargets(tab) }
    },
  },
  close_current_tab: {
    activityTargets: targetActiveTab,
    describeConfirmation(input, { runner }) {
      const tab = findInputTab(runner, {})
      const panes = listLayoutPanes(tab.root).map(({ binding, id: paneId }) => ({
        tabId: tab.id,
        paneId,
        binding,
      }))
      const title = ({ paneId }: { paneId: string }) => runner.getPaneTitle(paneId)
      const running = panes.filter(pane => isRunning(runner, pane)).map(title)
      const confirmation = {
        title: `Close the tab "${runner.getTabLabel(tab.id) ?? tab.name}"?`,
        summary: 'The tab and its panes are closed.',
        details: confirmationDetails(
          panes.length > 0 && { label: 'Panes', value: panes.map(title).join(', ') },
          running.length > 0 && { label: 'Running', value: running.join(', ') },
        ),
        precondition: { tabId: tab.id },
      }
      return withTechnicalInput(confirmation, input)
    },
    async handler(_, { confirmation, runner }) {
      const tab = findWorkspaceTab(runner.state, confirmation?.precondition?.tabId as string)
      if (!tab) throw new Error('The tab is gone already.')
      await runner.closeTab(tab.id)
      return { closed: true }
    },
  },
  list_projects: {
    handler: (_, { runner }) => ({
      projects: runner.state.data.projects.map(({ id, name, path }) => ({ id, name, path })),
    }),
  },
} satisfies Record<string, ToolAction>
