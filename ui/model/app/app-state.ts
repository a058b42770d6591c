/*
 * Joins the state types of the app's areas into one type for code that needs the whole state. Each
 * area declares its own part in its own folder, and the parts meet only here. The imports are
 * types, so they add no dependency at run time.
 */
import type { AgentsAreaState } from '../agents/state.ts'
import type { AiAreaState } from '../ai/state.ts'
import type { AiUsageAreaState } from '../ai-usage/state.ts'
import type { AutomationsAreaState } from '../automations/state.ts'
import type { DiskSpaceAreaState } from '../disk-space/state.ts'
import type { ExplorerAreaState } from '../explorer/state.ts'
import type { ExtensionsAreaState } from '../extensions/state.ts'
import type { ForgesAreaState } from '../forges/state.ts'
import type { GitAreaState } from '../git/state.ts'
import type { InboxAreaState } from '../inbox/state.ts'
import type { OnboardingAreaState } from '../onboarding/state.ts'
import type { PullRequestsAreaState } from '../pull-requests/state.ts'
import type { SettingsAreaState } from '../settings/state.ts'
import type { TasksAreaState } from '../tasks/state.ts'
import type { TerminalsAreaState } from '../terminals/state.ts'
import type { WorkspaceAreaState } from '../workspace/state.ts'
import type { AppAreaState } from './state.ts'

/**
 * The body is empty because the fields belong to the areas. They all share one flat namespace: if
 * two areas declare a property of the same name with different types, this interface no longer
 * compiles.
 */
export interface AppState
  extends
    AppAreaState,
    WorkspaceAreaState,
    TerminalsAreaState,
    SettingsAreaState,
    ExplorerAreaState,
    OnboardingAreaState,
    AiAreaState,
    AgentsAreaState,
    GitAreaState,
    TasksAreaState,
    AutomationsAreaState,
    ForgesAreaState,
    PullRequestsAreaState,
    InboxAreaState,
    DiskSpaceAreaState,
    ExtensionsAreaState,
    AiUsageAreaState {}
