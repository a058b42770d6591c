import type { AppState } from '@/model/app/app-state.ts'
import { type AgentsOperations, createAgentsArea } from './agents/agents-area.ts'
import { type AiOperations, createAiArea } from './ai/ai-area.ts'
import { wireBackendEvents } from './app/backend-events.ts'
import { state } from './app/state.ts'
import { createAssistantArea } from './assistant/assistant-area.ts'
import { type AutomationsOperations, createAutomationsArea } from './automations/automations-area.ts'
import { createGitArea, type GitOperations } from './git/git-area.ts'
import { createInboxArea, type InboxOperations } from './inbox/inbox-area.ts'
import { createNotificationDispatcher } from './inbox/notification-dispatcher.ts'
import { joinOperations } from './join-areas.ts'
import { lateStore } from './late-store.ts'
import { createCommitNotes } from './onboarding/note-commits.ts'
import { createStart, type StartSlice } from './store-startup.ts'
import { createPullRequestSignalsArea } from './pull-requests/signals-slice.ts'
import { createTasksArea, type TasksOperations } from './tasks/tasks-area.ts'
import { createTerminalsArea, type TerminalsOperations } from './terminals/terminals-area.ts'
import { createPaneNavigation } from './workspace/panes/pane-navigation.ts'
import { createWorkbenchArea, type WorkbenchOperations } from './workbench-area.ts'

/**
 * The operations that the first window needs. An area adds its line here and in `createAreas`. A new feature should load its area
 * with its first pane instead, see `late-area.ts`.
 */
export interface Velmora
  extends
    StartSlice,
    WorkbenchOperations,
    TerminalsOperations,
    AiOperations,
    AgentsOperations,
    GitOperations,
    TasksOperations,
    AutomationsOperations,
    InboxOperations {
  state: AppState
}

/** Lets a feature wrap operations of other areas. Returns only the wrapped ones, which call `inner`. */
export type StoreLayer = (inner: Velmora, state: AppState) => Partial<Velmora>

/** Innermost first. */
const LAYERS: readonly StoreLayer[] = [createPaneNavigation, createCommitNotes]

function createAreas(store: Velmora) {
  const notifications = createNotificationDispatcher(state)
  return [
    createWorkbenchArea(state, store),
    createTerminalsArea(state, notifications),
    createAiArea(state, store, notifications),
    createAgentsArea(state, store),
    createGitArea(state, store),
    createTasksArea(state, store),
    createAutomationsArea(state, store),
    createInboxArea(state, store, notifications),
    createPullRequestSignalsArea(state, notifications),
    createAssistantArea(store),
  ] as const
}

export function buildStore(): Velmora {
  const { store, fill } = lateStore<Velmora>()
  const areas = createAreas(store)
  const joined: Velmora = { state, ...joinOperations(areas), ...createStart(state, areas, store) }
  const whole = LAYERS.reduce((inner, layer) => ({ ...inner, ...layer(inner, state) }), joined)
  fill(whole)
  wireBackendEvents(areas)
  return whole
}
