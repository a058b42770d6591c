/*
 * Lets an agent list, focus, enlarge, split and close panes. Handlers that act on a named pane
 * look it up first, call the runner and return the pane's ids. Closing is the one action here with
 * a question: `confirmPanes` records the pane, and `confirmedPanes` gives it back to the handler
 * or throws if it has changed. Layout and focus are read from `runner.state` on each call.
 */
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { ToolAction } from '@/store/assistant/client-tool-context.ts'
import {
  targetActiveTab,
  findInputPane,
  findInputTab,
  targetInputPane,
  requireOneOf,
  runsSomething,
} from './shared.ts'
import { confirmPanes, confirmedPanes } from './pane-consent.ts'

/**
 * Copies just the two ids, so that a pane's binding doesn't end up in a tool's result.
 */
const place = ({ paneId, tabId }: { tabId: string; paneId: string }) => ({ tabId, paneId })

export const paneTools = {
  list_workspace_panes: {
    handler(input, { runner }) {
      const tab = findInputTab(runner, input)
      // Focus is kept per tab, so a pane can be listed as focused although its tab isn't the
      // active one.
      const focused = runner.state.focusedPaneByTab[tab.id]
      const panes = listLayoutPanes(tab.root).map(({ binding, id }) => ({
        tabId: tab.id,
        paneId: id,
        title: runner.getPaneTitle(id),
        kind: binding?.kind ?? 'empty',
        projectId: runner.getProjectForBinding(binding)?.id ?? null,
        runnable: runsSomething(binding),
        status: runner.getScriptDisplayStatus(getBindingRuntimeKey(binding, id) ?? ''),
        focused: id === focused,
        fullscreen: runner.state.fullscreenPane?.paneId === id,
      }))
      return { panes }
    },
  },
  focus_pane: {
    activityTargets: targetInputPane,
    handler(input, { runner }) {
      const pane = findInputPane(runner, input)
      // The tab comes first, so that the pane is focused in a tab that is already shown.
      if (pane.tabId !== runner.state.activeTabId) runner.activateTab(pane.tabId)
      runner.focusPane(pane.tabId, pane.paneId)
      return { focused: place(pane) }
    },
  },
  toggle_pane_fullscreen: {
    activityTargets: targetInputPane,
    handler(input, { runner }) {
      const pane = findInputPane(runner, input)
      runner.togglePaneFullscreen(pane.tabId, pane.paneId)
      // Read after the toggle: focus is requested if a pane now fills the screen, not if the
      // toggle has ended that.
      if (runner.state.fullscreenPane) runner.requestPaneFocus(pane.paneId)
      return { toggled: place(pane) }
    },
  },
  exit_pane_fullscreen: {
    activityTargets(input, context) {
      const shown = context.runner.state.fullscreenPane
      return shown ? [{ kind: 'pane', ...place(shown) }] : targetActiveTab(input, context)
    },
    handler(_, { runner }) {
      runner.exitPaneFullscreen()
      return { exited: true }
    },
  },
  split_pane: {
    activityTargets: targetInputPane,
    handler(input, { runner }) {
      const pane = findInputPane(runner, input)
      const direction = requireOneOf(input, 'direction', ['horizontal', 'vertical'])
      runner.splitTabPane(pane.tabId, pane.paneId, direction, { focus: false })
      return { split: { ...place(pane), direction } }
    },
  },
  close_pane: {
    activityTargets: targetInputPane,
    describeConfirmation: (input, { runner }) =>
      confirmPanes(runner, input, [findInputPane(runner, input)], {
        verb: 'Close',
        effect: running =>
          running.length ? 'The pane is closed. What runs in it goes on without it.' : 'The pane is closed.',
      }),
    async handler(input, context) {
      const { runner } = context
      // Without a question `confirmedPanes` returns null, the list is empty and the default looks
      // the pane up from the input. With one, the default isn't evaluated and the agreed pane is
      // used.
      const [pane = findInputPane(runner, input)] = confirmedPanes(context) ?? []
      await runner.closeTabPane(pane.tabId, pane.paneId)
      // Closing can be declined, so a binding that is still there after the wait means that the
      // pane was kept.
      if (runner.getPaneBinding(pane.paneId))
        throw new Error('The person kept the pane: its page holds unsaved changes.')
      return { closed: place(pane) }
    },
  },
} satisfies Record<string, ToolAction>
