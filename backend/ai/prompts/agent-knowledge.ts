import type { ContentBlock } from '@agentclientprotocol/sdk'
import type { AttachmentPayload, PaneContext } from '@shared/ai/prompt-records.ts'
import type { AiSessionView, QueuedPrompt } from '@shared/ai/session-records.ts'
import type { AiMode } from '@shared/ai-modes.ts'
import type { AgentSession } from '../../agents/agent-session.ts'
import { isInReach } from './attachment-blocks.ts'
import { buildPrompt, isCommand } from './build-prompt.ts'
import { describeChanges } from './describe-changes.ts'
import { noteReactions } from '../reactions.ts'
import type { AgentSource, ThreadAgent } from '../thread-agent.ts'
import type { ThreadRecord } from '../thread-record.ts'
import type { ThreadDetails } from '../thread-store.ts'
import { WAITING_NOTE } from '../work-state.ts'

export interface KnowledgeHost extends Pick<AgentSource, 'toolsFor'> {
  /**
   * Returns the person's general instructions for all agents, and the skills that were created in Orvo. Without a project's folder,
   * the skills are left out.
   */
  listGeneralNotes?(agentId: string, projectRootPath: string | null): string[]
}

/** Tells if a prompt says what an earlier one did, with all that the earlier one brought along. */
function isSameAgain(earlier: QueuedPrompt, { attachments, contexts = [], text }: QueuedPrompt): boolean {
  const isBrought = ({ name, size }: AttachmentPayload) =>
    attachments.some(file => file.name === name && file.size === size)
  const isQuoted = (quote: PaneContext) => contexts.some(other => other.text === quote.text)
  return (
    earlier.text === text && earlier.attachments.every(isBrought) && (earlier.contexts ?? []).every(isQuoted)
  )
}

/**
 * Knows what a thread's agent hasn't been told yet, and adds it to the next prompt: the conversation before the agent's session
 * began, reports of other agents, and prompts that never reached the agent.
 */
export class AgentKnowledge {
  /** The description of git changes that the agent has got last. Null if the agent can run git itself. */
  private toldChanges: string | null = null

  constructor(
    private readonly record: ThreadRecord,
    private readonly agent: ThreadAgent,
    private readonly host: KnowledgeHost,
  ) {}

  /** Keeps a prompt until the agent has got it. */
  keep(turnId: string, prompt: QueuedPrompt): void {
    const { details } = this.record
    // A prompt that is sent again counts once. Its files would otherwise be sent again for each failed attempt.
    const others = details.untold?.filter(earlier => !isSameAgain(earlier.prompt, prompt)) ?? []
    details.untold = [...others, { turnId, prompt }]
  }
  /** Called when the agent has begun to answer the last prompt, so it knows that prompt. */
  noteAnswer(): void {
    const { details, view } = this.record
    delete details.unanswered
    const last = view.turns.at(-1)!.id
    if (details.untold?.some(({ turnId }) => turnId === last))
      details.untold = details.untold.filter(({ turnId }) => turnId !== last)
  }
  /** Keeps the report of a called agent for the next prompt. */
  keepReport(agent: string, text: string): void {
    const { details } = this.record
    details.reports = [...(details.reports ?? []), { agent, text }]
  }
  /** Tells a working agent something within its turn. Returns false if it doesn't work, or can't be told. */
  async tellNow(text: string): Promise<boolean> {
    const { session } = this.agent
    if (!session?.isInTurn || !session.takesSteering) return false
    return session.steer([{ type: 'text', text }]).catch(() => false)
  }

  /**
   * Lists earlier prompts that never reached the agent, because their turns were stopped or failed before. The transcript shows
   * them like all others, so the person expects the agent to know them.
   */
  private listUntold(running: QueuedPrompt): NonNullable<ThreadDetails['untold']> {
    const { details, view } = this.record
    const isShown = (turnId: string) => view.turns.some(({ id }) => id === turnId)
    return (details.untold ?? []).filter(({ prompt, turnId }) => prompt !== running && isShown(turnId))
  }
  private listGeneralNotes({ agent, cwd, projectRootPath, provider }: AiSessionView): string[] {
    // Custom agents get the skills that their definition names.
    return this.host.listGeneralNotes?.(provider, agent ? null : (projectRootPath ?? cwd)) ?? []
  }

  /**
   * Builds a prompt with all that the agent has to know besides. `sent` has to be called once the agent gets the prompt. `notes` are
   * Orvo's own words for this prompt.
   */
  async build(
    session: AgentSession,
    prompt: QueuedPrompt,
    mode: AiMode,
    notes: string | null,
  ): Promise<{ blocks: ContentBlock[]; sent: () => void }> {
    const { agent, record } = this
    const { details, view } = record
    const text = prompt.modelText ?? prompt.text
    const untold = this.listUntold(prompt)
    if (notes === null && isCommand(text, view.availableCommands)) {
      const unknownTurns = Math.min(agent.unknownTurns, view.turns.length - 2)
      return {
        blocks: await this.buildAlone(session, prompt, mode),
        sent() {
          agent.unknownTurns = unknownTurns
          details.untold = untold
        },
      }
    }
    const { isBriefed } = agent
    const { turns } = view
    const brief = isBriefed ? [] : [details.systemPrompt, ...this.listGeneralNotes(view)]
    const changes = await describeChanges(view, this.host.toolsFor?.(view))
    const newChanges = isBriefed && changes === this.toldChanges ? null : changes
    const reports = (details.reports ?? []).map(report => `${report.agent} reported back:\n\n${report.text}`)
    const prompts = [...untold.map(earlier => earlier.prompt), prompt]
    const firstAnswer = untold[0] ? turns.findIndex(({ id }) => id === untold[0]!.turnId) : turns.length - 1
    const blocks = await buildPrompt(session, {
      text,
      // An earlier prompt has told already which file is out of reach. If it did so again, no prompt could ever be sent.
      attachments: prompts.flatMap(one => one.attachments.filter(file => one === prompt || isInReach(file))),
      contexts: prompts.flatMap(({ contexts = [] }) => contexts),
      mode,
      notes: [
        ...brief,
        newChanges,
        ...reports,
        noteReactions(view),
        notes,
        prompt.source ? WAITING_NOTE : null,
      ].filter(note => note !== null),
      history: turns.slice(0, -2).filter((_, at) => at < agent.unknownTurns || at >= firstAnswer - 1),
    })
    return {
      blocks,
      sent: () => {
        agent.isBriefed = true
        agent.unknownTurns = 0
        this.toldChanges = changes
        delete details.reports
        delete details.untold
      },
    }
  }
  /** Builds a prompt without anything else that the agent has to know. */
  buildAlone(session: AgentSession, prompt: QueuedPrompt, mode: AiMode): Promise<ContentBlock[]> {
    const { attachments, contexts = [], modelText, text: shown } = prompt
    const text = modelText ?? shown
    const calls = isCommand(text, this.record.view.availableCommands)
    return buildPrompt(session, {
      text,
      isCommand: calls,
      attachments,
      contexts,
      mode,
      notes: [],
      history: [],
    })
  }
}
