export const FIRST_RUN_SETUP_STEPS = ['welcome', 'projects', 'agents', 'accounts', 'ready'] as const
export type SetupStep = (typeof FIRST_RUN_SETUP_STEPS)[number]

/** Result of the setup so far. It is shown in the rail and on the last screen of the setup. */
export interface SetupSummary {
  /** Includes projects that were removed again. */
  projects: { id: string; name: string }[]
  agent: string | null
  agentCantRun: boolean
  forge: { label: string; login: string } | null
}
export const emptySetupSummary = (): SetupSummary => ({
  projects: [],
  agent: null,
  agentCantRun: false,
  forge: null,
})

/** Whether the setup opens automatically. It does only while there are no projects. */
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
