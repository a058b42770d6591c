import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { effectiveTools, permissionLevel, withoutTrust } from '@shared/agents/tool-rules.ts'
import { describeLength, isTooLong } from '../chains.ts'
import type { AgentDefinitions } from '../agents/definitions/agent-definitions.ts'
import type { AgentRuns } from './agent-runs.ts'
import { chainFrom } from './prompts/from-agent.ts'
import { threadTitle } from './read-view.ts'
import { mayDoAll } from './thread-rights.ts'
import type { Thread } from './thread.ts'
import type { Threads } from './threads.ts'

type Decision = { decision: 'deny' | 'allow' | 'allowThread'; message?: string }

const WORDS = { allow: 'allow', ask: 'ask', off: 'off' }
const PLACES = {
  caller: 'Works in the folder of this thread',
  worktree: 'Works in a worktree of its own',
  readonly: 'Reads only',
}
function summarizeAccess(agent: AgentDefinition): string {
  const tools = effectiveTools(agent)
  return [
    `Read files: ${WORDS[tools.read]}`,
    `Edit files: ${WORDS[tools.edit]}`,
    `Run commands: ${WORDS[tools.execute]}`,
    `Web: ${WORDS[tools.web]}`,
    ...Object.entries(tools.mcp).map(([server, rule]) => `MCP ${server}: ${WORDS[rule]}`),
  ].join('; ')
}
/** Tells if an agent does nothing but read without asking. One with a worktree of its own does more, as git runs hooks there. */
function onlyReads(agent: AgentDefinition): boolean {
  const tools = effectiveTools(agent)
  return agent.run.worksIn !== 'worktree' && isDeepStrictEqual(tools, withoutTrust(tools))
}

/**
 * Lets an agent call a custom agent, which the person has defined. The called agent's rules decide who may call it, and whether
 * the person is asked first.
 */
export class AgentCalls {
  private readonly waiting = new Map<string, { threadId: string; decide: (decision: Decision) => void }>()

  constructor(
    private readonly threads: Threads,
    private readonly definitions: AgentDefinitions,
    private readonly runs: AgentRuns,
  ) {}

  /**
   * Lists the custom agents that the thread's agent may call. If a project has an agent with the same handle as a global one, the
   * global one is left out.
   */
  listCallable(callerId: string): AgentDefinition[] {
    const { agent: caller } = this.threads.get(callerId).record.view
    const projectId = this.threads.findProjectId(callerId)
    const { agents } = this.definitions.list()
    const inScope = agents.filter(({ scope }) => scope.kind === 'global' || scope.projectId === projectId)
    const rules = this.threads.findTools({ agent: caller })?.agents
    return inScope.filter(({ handle, scope, enabled, calling }) => {
      const isHidden =
        scope.kind === 'global' &&
        inScope.some(other => other.scope.kind === 'project' && other.handle === handle)
      const { callableBy, callers } = calling
      const isAllowed =
        callableBy === 'any' || (callableBy === 'picked' && caller && callers.includes(caller.handle))
      const rule = rules ? permissionLevel(rules, handle) : 'allow'
      return enabled && !isHidden && isAllowed && rule !== 'off' && handle !== caller?.handle
    })
  }

  async call(callerId: string, handle: string, message: string): Promise<{ runId: string }> {
    const agent = this.listCallable(callerId).find(known => known.handle === handle.replace(/^@/, ''))
    if (!agent) throw new Error(`There is no agent "${handle}" that you may call. Look at list_agents.`)
    const caller = this.threads.get(callerId)
    const chain = chainFrom(caller.record)
    const isLong = isTooLong(chain)
    const brief = await this.ask(caller, agent, message, isLong ? describeLength(chain) : null)
    // With the person's consent, a new chain begins.
    return {
      runId: await this.runs.start(callerId, agent.id, brief, { by: 'agent', ...(!isLong && { chain }) }),
    }
  }
  /**
   * Asks the person for permission where the rules demand it, or because of the given concern. Returns the message for the called
   * agent, which the person may have edited.
   */
  private async ask(
    caller: Thread,
    agent: AgentDefinition,
    message: string,
    concern: string | null,
  ): Promise<string> {
    const { record } = caller
    const { view, details } = record
    const rules = this.threads.findTools(view)?.agents
    // A custom agent has rules for its calls. Any other agent asks if the called one could do what the person has refused.
    const mustAsk = rules
      ? permissionLevel(rules, agent.handle) === 'ask'
      : !mayDoAll(caller.rights) && !onlyReads(agent)
    // An agent file from somebody else's repository never runs without the person's consent.
    const isAsked = agent.calling.askFirst || agent.foreign || mustAsk
    if (!concern && (!isAsked || details.allowedAgents?.includes(agent.id))) return message

    const requestId = randomUUID()
    const { id, name, handle, avatar } = agent
    record.change(now => {
      const call = {
        requestId,
        callerLabel: view.agent?.name ?? threadTitle(view, details),
        callee: { id, name, handle, avatar },
        message,
        accessSummary: summarizeAccess(agent),
        runtimeSummary: [concern, PLACES[agent.run.worksIn]].filter(Boolean).join(' '),
      }
      now.pendingAgentCalls = [...now.pendingAgentCalls, call]
      now.unreadBadge = 'question'
    })
    caller.notify({
      kind: 'permission-request',
      requestId,
      toolTitle: `Call ${name}`,
      toolKind: 'other',
      options: [],
    })
    const { decision, message: changed } = await new Promise<Decision>(decide =>
      this.waiting.set(requestId, { threadId: view.threadId, decide }),
    )
    record.change(now => {
      now.pendingAgentCalls = now.pendingAgentCalls.filter(call => call.requestId !== requestId)
    })
    record.tellSummary()
    if (decision === 'deny') throw new Error(`The person declined the call. ${changed ?? ''}`.trim())
    if (decision === 'allowThread') details.allowedAgents = [...(details.allowedAgents ?? []), id]
    return changed?.trim() ? changed : message
  }
  respond(threadId: string, requestId: string, decision: Decision): void {
    const call = this.waiting.get(requestId)
    if (call?.threadId !== threadId) throw new Error('This was answered already.')
    this.waiting.delete(requestId)
    call.decide(decision)
  }
  /**
   * Denies a call when the person writes a prompt instead of answering its question. Does nothing if the call was answered
   * already.
   */
  refuse(threadId: string, requestId: string): void {
    if (this.waiting.get(requestId)?.threadId === threadId)
      this.respond(threadId, requestId, { decision: 'deny' })
  }
  /** Denies all calls of a thread that still wait for an answer, because the turn that made them has ended. */
  drop(threadId: string): void {
    for (const requestId of this.waiting.keys()) this.refuse(threadId, requestId)
  }
}
