// The authors of turns, and the sources of prompts that no person wrote.
import type { AutomationChain } from '../automations/chain.ts'
import type { MonitorWake } from './monitors.ts'

export interface AgentSummary {
  id: string
  name: string
  handle: string
  avatar: { icon: string; color: string }
}

/** The automations and agents that led to a prompt. */
interface Chained {
  chain?: AutomationChain
}
export type TurnAuthor =
  | { kind: 'user' }
  /** The built-in assistant. `onBehalfOfUser` is set if a prompt of the person led to it, and no automation or agent. */
  | (Chained & { kind: 'orvo'; threadId: string; onBehalfOfUser?: boolean })
  | (Chained & { kind: 'monitor'; label: string; wakes?: MonitorWake[] })
  | (Chained & {
      kind: 'thread'
      threadId: string
      title?: string
      projectRootPath?: string | null
      agentId: string
    })
  /** A run of a custom agent. */
  | (Chained & {
      kind: 'agent'
      agentId: string
      name: string
      handle: string
      avatar: AgentSummary['avatar']
      runId?: string
    })

/** Returns the thread whose agent has written a prompt. Undefined for prompts of people, monitors and called agents. */
export const writingThread = (author: TurnAuthor | undefined): string | undefined =>
  author && 'threadId' in author ? author.threadId : undefined

export type TurnSource =
  | (Chained & { kind: 'taskStep'; taskRef: string; step?: string })
  | (Chained & { kind: 'automation'; name?: string; automationId?: string })
  | (Chained & { kind: 'agentBrief'; callerTitle: string })
  | { kind: 'kickoff'; feature: 'prSemanticGrouping' | 'commitSplit' }
  | { kind: 'reactionFeedback' | 'planFollowUp' }

/** Tells if the person has caused a prompt: by writing it, or by approving a plan. */
export const isByPerson = ({ author, source }: { author?: TurnAuthor; source?: TurnSource }): boolean =>
  (!author || author.kind === 'user') && (!source || source.kind === 'planFollowUp')

export interface ToolFinding {
  /** The file's path as the tool has reported it. It may be relative, and is empty if a finding is about no single file. */
  file: string
  line?: number | null
  severity?: string | null
  category?: string | null
  summary: string
  failureScenario?: string | null
  verdict?: string | null
  outcome?: string | null
}
