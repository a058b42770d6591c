export const FIRST_RUN_SETUP_STEPS = ['welcome', 'projects', 'agents', 'accounts', 'ready'] as const
export type SetupStep = (typeof FIRST_RUN_SETUP_STEPS)[number]

/** What was set up, for the rail and the last screen. */
export interface SetupSummary {
  /** Also those that were taken out again. */
  projects: { id: string; name: string }[]
  /** By its name. */
  agent: string | null
  agentCantRun: boolean
  /** The account for pull requests. */
  forge: { label: string; login: string } | null
}
export const emptySetupSummary = (): SetupSummary => ({
  projects: [],
  agent: null,
  agentCantRun: false,
  forge: null,
})

/** Only somebody who has nothing yet is asked by itself. */
export function shouldStartFirstRunSetup({
  hasProjects,
  isDone,
  isMobile,
  isReady,
}: {
  isReady: boolean
  isMobile: boolean
  isDone: boolean
  hasProjects: boolean
}): boolean {
  return isReady && !isMobile && !isDone && !hasProjects
}
