import type { ExplorerAreaState } from '../explorer/state.ts'
import type { GitAreaState } from '../git/state.ts'
import type { OnboardingAreaState } from '../onboarding/state.ts'
import type { SettingsAreaState } from '../settings/state.ts'
import type { TerminalsAreaState } from '../terminals/state.ts'
import type { WorkspaceAreaState } from '../workspace/state.ts'
import type { AppAreaState } from './state.ts'

/** The page's whole client state; each area declares its own part. */
export interface AppState
  extends
    AppAreaState,
    WorkspaceAreaState,
    TerminalsAreaState,
    SettingsAreaState,
    ExplorerAreaState,
    OnboardingAreaState,
    GitAreaState {}
