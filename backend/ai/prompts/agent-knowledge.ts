import type { ContentBlock } from '@agentclientprotocol/sdk'
import type { AiSessionView, QueuedPrompt } from '@shared/ai/session-records.ts'
import type { AiMode } from '@shared/ai-modes.ts'
import type { AgentSession } from '../../agents/agent-session.ts'
import { isInReach } from './attachment-blocks.ts'
import { buildPrompt, isCommand } from './build-prompt.ts'
import { describeChanges } from './describe-changes.ts'
import { noteReactions } from '../reactions.ts'
import type { AgentSource, ThreadAgent } from '../thread-agent.ts'
import type { ThreadRecord } from '../thread-record.ts'
import { listUntold } from './untold-prompts.ts'
import { WAITING_NOTE } from '../work-state.ts'

export interface KnowledgeHost extends Pick<AgentSource, 'toolsFor'> {
  /**
   * Returns the person's general instructions for all agents, and the skills that were created in Orvo. Without a project's folder,
   * the skills are left out.
   */
  listGeneralNotes?(agentId: string, projectRootPath: string | null): string[]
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
    const untold = listUntold(record, prompt)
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
