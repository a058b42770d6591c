/*
 * Brings subagents and agent runs into one entry shape and arranges them as a tree of callers and
 * called agents. `buildRunTree` writes the parent, depth and path into each entry, so the flat
 * list from `flattenRunTree` still holds the structure and run-list.ts can rebuild the tree from
 * it. Apart from that, a transcript is reduced to the one step worth showing live.
 */
import type { AiSubagent } from '@shared/ai/session-records.ts'
import type { AgentRun } from '@shared/ai/thread-work.ts'
import type { AiTurn } from '@shared/ai/session-records.ts'
import { classifyToolCall } from '../tools/tool-classification.ts'

export interface AiRunTreeEntry extends Omit<AiSubagent, 'canCancel'> {
  kind: 'subagent' | 'agentRun'
  /** Key of the session in which the entry is listed. */
  ownerSessionKey: string
  canCancel: boolean
  run?: AgentRun
  /**
   * Session id of the agent that called this one; undefined for a root.
   */
  parentId?: string
  depth?: number
  /** Session ids from the root to this entry. */
  path?: readonly string[]
}
export interface RunTreeNode {
  entry: AiRunTreeEntry
  depth: number
  path: readonly string[]
  children: RunTreeNode[]
}

export function subagentEntry(subagent: AiSubagent, ownerSessionKey: string): AiRunTreeEntry {
  return { ...subagent, kind: 'subagent', ownerSessionKey }
}
/**
 * The run id serves as the session id, so lookups by session id, such as `needsYou`, receive the
 * run id for these entries. Every outcome except "done" becomes an idle state marked as failed,
 * and a run can be cancelled until it has an outcome.
 */
export function agentRunEntry(run: AgentRun, ownerSessionKey: string): AiRunTreeEntry {
  const { agent, anchorTurnId, finishedAtMs, outcome, runId, startedAtMs, statusLine } = run
  return {
    kind: 'agentRun',
    run,
    ownerSessionKey,
    sessionId: runId,
    anchorTurnId,
    title: agent.name,
    description: statusLine,
    canCancel: !outcome,
    announcedAtMs: startedAtMs,
    stateChangedAtMs: finishedAtMs ?? startedAtMs,
    state: outcome ? { kind: 'idle', failed: outcome !== 'done' } : { kind: 'running' },
  }
}

/**
 * Roots are at depth 1, so the agents called by a root's own callees are the last level.
 */
const MAX_DEPTH = 3

/** Builds the tree of agents and those they called. They may call each other in circles, so none is listed below itself. */
export function buildRunTree(
  entries: readonly AiRunTreeEntry[],
  childrenOf: (entry: AiRunTreeEntry) => readonly AiRunTreeEntry[],
): RunTreeNode[] {
  function build(
    level: readonly AiRunTreeEntry[],
    above: readonly RunTreeNode[],
    threads: readonly string[],
  ): RunTreeNode[] {
    const [top, parent] = [above[0]?.entry, above.at(-1)]
    const depth = above.length + 1
    return level.flatMap((raw): RunTreeNode[] => {
      const threadId = raw.run?.threadId
      // Compares with the threads on the way up only, so the same thread may still appear in two
      // separate branches.
      if (threadId && threads.includes(threadId)) return []
      const path = [...(parent?.path ?? []), raw.sessionId]
      // Entries below a root take over its anchor turn, even if it has none, so that a tree is not
      // spread over several turns.
      const anchorTurnId = top ? top.anchorTurnId : raw.anchorTurnId
      const entry: AiRunTreeEntry = { ...raw, anchorTurnId, parentId: parent?.entry.sessionId, depth, path }
      const node: RunTreeNode = { entry, depth, path, children: [] }
      // Entries of kind "subagent" are leaves. `childrenOf` gets the new entry, with its path and
      // depth already set, and isn't asked at the last level.
      if (raw.kind === 'agentRun' && depth < MAX_DEPTH)
        node.children = build(
          childrenOf(entry),
          [...above, node],
          threadId ? [...threads, threadId] : threads,
        )
      return [node]
    })
  }
  return build(entries, [], [])
}
export function flattenRunTree(nodes: readonly RunTreeNode[]): AiRunTreeEntry[] {
  // Callers come directly before those they called, an order that run-list.ts keeps.
  return nodes.flatMap(({ children, entry }) => [entry, ...flattenRunTree(children)])
}

/**
 * Trailing blank lines go first, so "Reading\nDone\n" gives "Done" rather than an empty line.
 */
const lastLine = (text: string) => text.trimEnd().split('\n').at(-1)?.trim() ?? ''

/** The current step of a subagent: its running tool call, or else the last line that it wrote. */
export function liveToolStep({
  transcript,
}: Pick<AiSubagent, 'transcript'>): { icon: string | null; text: string } | null {
  if (!transcript) return null
  const items = transcript.turns
    .filter(({ role }: AiTurn) => role === 'assistant')
    .flatMap((turn: AiTurn) => turn.items)
  // If several calls run at once, the latest one is shown.
  const running = items.findLast(item => item.kind === 'tool' && item.call.streaming)
  if (running?.kind === 'tool') {
    const { icon, label, liveVerb, target } = classifyToolCall(running.call)
    return { icon, text: `${liveVerb} ${target || label}` }
  }
  const written = items.findLast(item => item.kind === 'text' && item.segment.text.trim())
  const text =
    lastLine(transcript.currentStreamingText) || (written?.kind === 'text' && lastLine(written.segment.text))
  return text ? { icon: null, text } : null
}
