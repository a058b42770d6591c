import type { ProjectScript } from '@shared/contract/workspace.ts'
import { isPaneTargetOpen, panePalette, quickPaneTypes } from '@/commands/palette/pane-palette.ts'
import { palette } from '@/commands/palette/palette-store.ts'
import type { ChecklistStepId } from '@/model/onboarding/checklist.ts'
import type { Velmora } from '@/store/useVelmora.ts'

/** How the spotlight shows a "Getting started" step in the interface. */
export interface SpotlightStep {
  /** Opens the part of the interface that contains the target. */
  prepare?: (store: Velmora) => unknown
  /** Selector of the highlighted element. Without it, `prepare` opens everything that is needed. */
  target?: (store: Velmora) => string | null
  title: (store: Velmora) => string
  body: string
  use?: (store: Velmora) => unknown
  /** Command that also does the step. Its shortcut works while the step is shown. */
  command?: string
}

const marked = (target: string) => `[data-onboarding-target="${target}"]`
const USUAL = ['dev', 'start', 'serve', 'watch']

function pickPrimaryScript({ activeTab, state }: Velmora): ProjectScript | null {
  const projectId = activeTab.value?.spaceProjectId ?? state.projectSpaces.active
  const scripts = state.data.projects
    .filter(({ id }) => !projectId || id === projectId)
    .flatMap(({ scriptGroups }) => scriptGroups.flatMap(group => group.scripts))
  const usual = USUAL.flatMap(name => scripts.find(({ label }) => label === name) ?? [])
  return usual[0] ?? scripts[0] ?? null
}
/** Whether to use the assistant on the rail. Without a selected project, it has no changes that could be reviewed. */
const asksOnRail = ({ activeSpace, state }: Velmora) =>
  !state.settings.railButtonsHidden.includes('ai') &&
  (activeSpace.value !== null || !state.data.projects.length)

/** Offers to open an AI thread in the empty pane, or else in the command palette. */
function offerNewAiPane(store: Velmora): void {
  const tabId = store.activeTab.value?.id
  const place = tabId ? { tabId, paneId: store.activePaneId.value ?? undefined } : null
  const type = quickPaneTypes.find(({ command }) => command === 'emptyPaneAi')
  if (place && type && isPaneTargetOpen(store, place)) panePalette.openFor(place, type)
  else palette.openPalette('new ai')
}

export const spotlightSteps: Record<ChecklistStepId, SpotlightStep> = {
  addProject: {
    prepare: store => store.openAddProject(),
    title: () => 'Add a project',
    body: '',
  },
  connectAgent: {
    prepare: store => store.openSettingsAt('runtimes.registry-agents'),
    title: () => 'Connect an agent',
    body: '',
  },
  runScript: {
    prepare(store) {
      store.setSidebarView('explorer')
      store.setExplorerActivePanel('scripts')
      const script = pickPrimaryScript(store)
      if (script) store.state.projectScriptReveal = { scriptId: script.id, requestedAt: Date.now() }
    },
    target(store) {
      const script = pickPrimaryScript(store)
      return script && `[data-explorer-item-id="${CSS.escape(script.id)}"]`
    },
    title: store => `Click ${pickPrimaryScript(store)?.label ?? 'a script'} to run it`,
    body: 'Later a click only opens a script, and the ▷ beside its name runs it. Its output opens in a tab of its own, whose face shows how it’s going:',
    // Usually, a click only opens the script. In this step, it also runs the script, as the text promises.
    async use(store) {
      const script = pickPrimaryScript(store)
      const pane = script && (await store.openScriptInDedicatedTab(script.id))
      if (pane && store.getScriptDisplayStatus(script.id) !== 'running') await store.runScript(pane.paneId)
    },
  },
  splitPane: {
    target({ activePaneId }) {
      const pane = activePaneId.value
      return marked('split-pane') + (pane ? `[data-onboarding-pane-id="${CSS.escape(pane)}"]` : '')
    },
    title: () => 'Split a pane',
    body: 'Open Pane actions to split the pane and put a terminal next to your script.',
  },
  askAgent: {
    prepare: store => asksOnRail(store) || offerNewAiPane(store),
    target: store => marked(asksOnRail(store) ? 'ai-entry' : 'new-ai-pane'),
    title: () => 'Ask an agent for a change',
    body: 'Open an AI pane and ask for a change. Every file it edits gets an Undo.',
  },
  commit: {
    prepare: store => store.setSidebarView('explorer'),
    target: () => marked('git-panel'),
    title: () => 'Review and commit',
    body: 'Open Git to review your changes and stage hunks in the commit pane.',
  },
  findAnything: {
    target: () => marked('command-palette'),
    title: () => 'Find anything',
    body: 'Search commands, projects and scripts. The command palette reaches every action.',
    command: 'commandPalette',
  },
}
