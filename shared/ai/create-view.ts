import type { AiSession, AiSessionView } from './session-records.ts'

/** Creates a view with all lists and defaults, so that code reading it needs no checks for missing fields. */
export function createSessionView(session: AiSession): AiSessionView {
  return {
    ...session,
    revision: 0,
    viewEpoch: 0,
    composer: { text: '', attachments: [], document: null },
    pendingAgentCalls: [],
    pendingClientTool: null,
    pendingSettings: null,
    lastPendingInputResolution: null,
    backgroundTasks: [],
    subagents: [],
    agentRuns: [],
    messageReactions: [],
    nextStep: null,
    goal: null,
    dispatchingPrompts: [],
    agent: null,
    origin: null,
    link: null,
    approvedPlan: null,
    automatedReadOnly: false,
  }
}
