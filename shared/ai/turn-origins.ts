// Who wrote a turn, and what made a prompt that no person typed.
import type { AutomationChain } from '../automations/chain.ts'
import type { MonitorWake } from './monitors.ts'

/** How a custom agent is named and pictured. */
export interface AgentSummary {
  id: string
  name: string
  handle: string
  avatar: { icon: string; color: string }
}

/** The automations that have led to a prompt. */
interface Chained {
  chain?: AutomationChain
}
export type TurnAuthor =
  | { kind: 'user' }
  /** The built-in assistant. */
  | { kind: 'orvo'; onBehalfOfUser?: boolean }
  | (Chained & { kind: 'monitor'; label: string; wakes?: MonitorWake[] })
  | (Chained & {
      kind: 'thread'
      threadId: string
      title?: string
      projectRootPath?: string | null
      agentId: string
    })
  /** A run of a custom agent. */
  | {
      kind: 'agent'
      agentId: string
      name: string
      handle: string
      avatar: AgentSummary['avatar']
      runId?: string
    }

export type TurnSource =
  | (Chained & { kind: 'taskStep'; taskRef: string; step?: string })
  | (Chained & { kind: 'automation'; name?: string; automationId?: string })
  | (Chained & { kind: 'agentBrief'; callerTitle: string })
  | { kind: 'kickoff'; feature: 'prSemanticGrouping' | 'commitSplit' }
  | { kind: 'reactionFeedback' | 'planFollowUp' }

/** What a review tool found in a file. */
export interface ToolFinding {
  /** As the tool told it; may be relative. */
  file: string
  line?: number | null
  severity?: string | null
  category?: string | null
  summary: string
  failureScenario?: string | null
  verdict?: string | null
  outcome?: string | null
}
