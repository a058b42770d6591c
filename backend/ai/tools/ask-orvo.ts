import type { AiSessionView } from '@shared/ai/session-records.ts'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import { isPendingInput } from '@shared/ai/session-status.ts'
import { describeToolUse } from '@shared/assistant/describe-tool-use.ts'
import { describeLength, isTooLong } from '../../chains.ts'
import type { PersonRequest } from '../../agents/pending-requests.ts'
import { BUDGET_SPENT } from '../../ai-usage/budgets.ts'
import { chainFrom } from '../prompts/from-agent.ts'
import { threadTitle, turnText } from '../read-view.ts'
import type { Thread } from '../thread.ts'
import { COMPANION, findServed } from '../thread-rights.ts'
import type { Threads } from '../threads.ts'
import { ANSWER_MS } from './client-tool-calls.ts'
import { isAssistantThread } from './client-tools.ts'
import { type AgentTool, readText } from './tool-server.ts'

const TASK =
  "You are the assistant of the application Orvo, and another agent has a request. Carry it out with Orvo's own tools, which ask the person where that is needed. Leave files and commands to the agent that asks. Then say in a few sentences what you did, or why you couldn't."
const LATE =
  'Orvo was not done in time and has stopped. Perhaps the person has not answered its question. Look at what was done before you ask again.'

interface Help {
  /** Missing while its thread is being created. */
  assistant?: Thread
  /** Changes that the assistant has made in the application, each in a few words. */
  actions: string[]
  /** The assistant's requests to the person that are shown in the agent's thread. */
  asked: Set<string>
  end: AbortController
}

/**
 * Lets agents have the assistant do something in the application. The assistant has no more rights than the agent. Whatever it
 * asks the person, they see and answer in the agent's thread.
 */
export class AssistantHelp {
  /** Requests that the assistant works on, by the id of the agent's thread. */
  private readonly running = new Map<string, Help>()

  constructor(private readonly threads: Threads) {}

  readonly tool: AgentTool = {
    name: 'ask_orvo',
    description:
      "Has Orvo's assistant do something in the application around you: open panes, run scripts, change settings, look after tasks, automations and worktrees. It answers when it is done.",
    properties: {
      request: {
        type: 'string',
        description: 'The whole request: the assistant knows nothing of this thread.',
      },
    },
    required: ['request'],
    // The assistant and custom agents have the assistant's tools themselves.
    isOffered: callerId => !isAssistantThread(this.threads, callerId),
    run: (callerId, args, signal) => this.ask(callerId, readText(args, 'request'), signal),
  }

  private async ask(callerId: string, request: string, signal?: AbortSignal): Promise<unknown> {
    const { record } = this.threads.get(callerId)
    const chain = chainFrom(record)
    if (isTooLong(chain)) throw new Error(`${describeLength(chain)} Ask the person to do this.`)
    if (this.running.has(callerId)) throw new Error('Orvo is still at work on your last request.')
    const help: Help = { actions: [], asked: new Set(), end: new AbortController() }
    this.running.set(callerId, help)
    const limit = AbortSignal.timeout(ANSWER_MS)
    const end = AbortSignal.any([limit, help.end.signal, ...(signal ? [signal] : [])])
    try {
      const assistant = await this.prepare(record.view)
      help.assistant = assistant
      end.addEventListener('abort', () => assistant.stop(true))
      if (this.threads.host.findSpentBudget(assistant.agent.account)) throw new Error(BUDGET_SPENT)
      const callerTitle = threadTitle(record.view, record.details)
      if (!end.aborted)
        assistant.send({ prompt: request }, { source: { kind: 'agentBrief', callerTitle, chain } })
      const done = await assistant.work.whenOver()
      const { error, turns } = assistant.record.view
      const { actions } = help
      const outcome = end.aborted ? 'stopped' : done
      if (outcome === 'done') return { text: turnText(turns.at(-1)!), appActions: actions }
      const why = limit.aborted ? LATE : outcome === 'stopped' ? 'Orvo was stopped.' : error
      throw new Error(
        [why, actions.length && `Done until then: ${actions.join(', ')}.`].filter(Boolean).join(' '),
      )
    } finally {
      this.running.delete(callerId)
      await this.threads.delete(COMPANION + callerId)
    }
  }
  private prepare(view: AiSessionView): Promise<Thread> {
    const { cwd, effort, model, projectRootPath, provider, threadId } = view
    return this.threads.ensure({
      threadId: COMPANION + threadId,
      agentId: provider,
      cwd,
      projectRootPath,
      model,
      effort,
      label: 'Orvo',
      purpose: 'orvoCompanion',
      permissionMode: ASKS_FIRST,
      systemPrompt: TASK,
    })
  }

  /** Called for each of Orvo's tools that has changed something. */
  noteAction(threadId: string, tool: string, args: Record<string, unknown>): void {
    if (threadId.startsWith(COMPANION))
      this.running.get(findServed(threadId))?.actions.push(describeToolUse(tool, args))
  }
  /** Called whenever a thread's summary has changed. Shows the assistant's requests in the thread that it works for. */
  noteSummary(threadId: string): void {
    const callerId = findServed(threadId)
    const { asked, assistant } = this.running.get(callerId) ?? {}
    if (callerId === threadId || !asked || !assistant) return
    const session = this.threads.find(callerId)?.agent.session
    const { pendingPermissions, pendingQuestions } = assistant.record.view
    // The agent's thread doesn't know the tool calls that the requests belong to.
    const own = { toolCallId: undefined }
    const open: PersonRequest[] = [
      ...pendingPermissions.map(({ options, ...asks }) => ({
        kind: 'permission-request' as const,
        ...asks,
        // The assistant's thread ends with its answer, so "Always allow" would not hold for the next request.
        options: options.filter(({ kind }) => !kind.endsWith('_always')),
        ...own,
      })),
      ...pendingQuestions.map(asks => ({ kind: 'question-request' as const, ...asks, ...own })),
    ]
    for (const requestId of asked)
      if (!open.some(request => request.requestId === requestId)) {
        asked.delete(requestId)
        session?.answerPending(requestId, { action: 'cancel', answers: {}, by: 'turn' })
      }
    for (const request of open) {
      const { requestId } = request
      if (!session || asked.has(requestId)) continue
      asked.add(requestId)
      void session.relay(request).then(answer => {
        const isOpen = asked.delete(requestId) && isPendingInput(assistant.record.view, requestId)
        if (isOpen) assistant.requests.respond(requestId, answer)
      })
    }
  }
  /** Stops the assistant, because the turn in which an agent has asked for it is over. */
  drop(callerId: string): void {
    this.running.get(callerId)?.end.abort()
  }
}
