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
 * Everything that the store offers to the first window. To add an area, add a line here and in `createAreas`. The area of a new
 * feature should instead be loaded with its first pane, see `late-area.ts`.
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

/**
 * Replaces operations of the store by versions that do more. A layer returns only those operations, which call the original ones
 * in `inner`.
 */
export type StoreLayer = (inner: Velmora, state: AppState) => Partial<Velmora>

/** Each layer wraps the ones before it. */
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
