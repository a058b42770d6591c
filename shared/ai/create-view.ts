import type { AiSession, AiSessionView } from './session-records.ts'

/** A view begins with every list and default in place, so that nobody who reads it must ask for them. */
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
