/*
 * Builds the page's reactive state by merging the defaults of each area into one flat object, and
 * creates the shared instance when the module loads. Some areas start from values read by loaders,
 * such as the last killed port and the agent caches. A reset calls `createAppState` again and
 * copies the result into the shared object, so the function must give a complete set of fields
 * each time.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { createLayoutNodeId } from '@shared/ids.ts'
import { reactive } from 'vue'
import { defaultAgentsAreaState } from '@/model/agents/state.ts'
import { defaultAiAreaState } from '@/model/ai/state.ts'
import { defaultAiUsageAreaState } from '@/model/ai-usage/state.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { defaultAppAreaState } from '@/model/app/state.ts'
import { DEFAULT_PRIMARY_COLOR, primaryColorHex } from '@/model/app/colors/theme-palettes.ts'
import { defaultAutomationsAreaState } from '@/model/automations/state.ts'
import { defaultDiskSpaceAreaState } from '@/model/disk-space/state.ts'
import { defaultExplorerPaneState } from '@/model/explorer/explorer-pane.ts'
import { defaultExplorerAreaState } from '@/model/explorer/state.ts'
import { defaultExtensionsAreaState } from '@/model/extensions/state.ts'
import { defaultForgesAreaState } from '@/model/forges/state.ts'
import { defaultGitAreaState } from '@/model/git/state.ts'
import { defaultInboxAreaState } from '@/model/inbox/state.ts'
import { defaultOnboardingAreaState } from '@/model/onboarding/state.ts'
import { defaultPullRequestsAreaState } from '@/model/pull-requests/state.ts'
import { defaultSettingsAreaState } from '@/model/settings/state.ts'
import { defaultTasksAreaState } from '@/model/tasks/state.ts'
import { defaultTerminalsAreaState } from '@/model/terminals/state.ts'
import { defaultWorkspaceAreaState } from '@/model/workspace/state.ts'
import { createSettingsDefaults } from '@/settings/schema-engine.ts'
import { settingsSchema } from '@/settings/settings-schema.ts'
import { loadAgentCaches, loadListedAgents } from '../ai/ai-storage.ts'
import { loadLastKillPort } from '../terminals/last-kill-port.ts'

/**
 * Gives an empty tab without a layout. Each call builds a new object and requests a new id, so a
 * state created for a reset doesn't share its tab with the current one.
 */
export function createWorkspaceTab(): WorkspaceTab {
  return {
    id: createLayoutNodeId('workspace'),
    kind: 'workspace',
    name: 'Workspace',
    root: null,
    dirty: false,
    readOnly: false,
  }
}

/**
 * Also runs at each reset, when the loaders are called again. A field that is missing from the
 * result keeps its old value in the shared state, because the reset only goes through the fields
 * it finds here.
 */
export function createAppState(): AppState {
  // All areas share one level of names. If two areas define the same field, the later one wins, so
  // field names must be unique across areas. The settings area receives a function for its
  // defaults instead of a finished object, and the primary colour both by name and as its hex
  // value.
  return reactive<AppState>({
    ...defaultAppAreaState(),
    ...defaultWorkspaceAreaState(createWorkspaceTab()),
    ...defaultTerminalsAreaState(loadLastKillPort()),
    ...defaultSettingsAreaState(
      () => createSettingsDefaults(settingsSchema),
      DEFAULT_PRIMARY_COLOR,
      primaryColorHex(DEFAULT_PRIMARY_COLOR),
    ),
    ...defaultExplorerAreaState(defaultExplorerPaneState()),
    ...defaultOnboardingAreaState(),
    ...defaultAiAreaState(loadAgentCaches()),
    ...defaultAgentsAreaState(loadListedAgents()),
    ...defaultGitAreaState(),
    ...defaultTasksAreaState(),
    ...defaultAutomationsAreaState(),
    ...defaultForgesAreaState(),
    ...defaultPullRequestsAreaState(),
    ...defaultInboxAreaState(),
    ...defaultDiskSpaceAreaState(),
    ...defaultExtensionsAreaState(),
    ...defaultAiUsageAreaState(),
  }) as AppState
}

/** The state of the whole page. Its fields are changed, but the object itself is never replaced. */
export const state = createAppState()
