import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { RefusedRequest } from '@shared/ai/prompt-records.ts'
import { resolvePendingInput } from '@shared/ai/reduce-session-event.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { isPendingInput } from '@shared/ai/session-status.ts'
import { findPlanOption, offersFullAccess } from '../../agents/config-options.ts'
import type { PendingAnswer } from '../../agents/pending-requests.ts'
import { answerRecovered, recordAnswer, type RecoveredAnswer, repeatAnswer } from './pending-input.ts'
import { type Origin, toSteering } from '../prompts/change-queue.ts'
import type { PermissionRequest, Thread } from '../thread.ts'
import { mayDoAll } from '../thread-rights.ts'
import type { TurnStart } from '../transcript.ts'

const REASONS = { accept: 'accepted', decline: 'rejected', cancel: 'cancelled' }

interface Host {
  begin(prompt: QueuedPrompt, start: TurnStart): void
  /** Tells if the agent may do what it asks for without the person being asked. */
  ruleFor(request: PermissionRequest): AgentToolRule
}

/** Answers the requests of a thread's agent: by the person's rules, or as the person says. */
export class RequestAnswers {
  /**
   * The last permission that the person gave after the agent had ended. The new agent asks for the same again, and gets it
   * without a question.
   */
  private allowedBefore: RecoveredAnswer['allowed']
  /** True if the person has refused something in the running turn, and said nothing else. */
  hasRefused = false

  constructor(
    private readonly thread: Pick<Thread, 'agent' | 'files' | 'queue' | 'record' | 'rights' | 'work'>,
    private readonly host: Host,
  ) {}

  beginTurn(): void {
    this.hasRefused = false
  }
  endTurn(): void {
    this.allowedBefore = undefined
  }
  /** Answers a request for permission by the person's rules. Returns false if the person has to answer it. */
  judge(request: PermissionRequest): boolean {
    const { agent, record, work } = this.thread
    const { view } = record
    const given = work.cut ? 'off' : this.host.ruleFor(request)
    const before = this.isGranted(request) ? {} : repeatAnswer(view, request, this.allowedBefore)
    if (before) this.allowedBefore = undefined
    const rule = given === 'ask' && before ? 'allow' : given
    if (rule === 'ask') return false
    const action = rule === 'allow' ? 'accept' : 'decline'
    const answer = { action, answers: {}, ...(rule === 'allow' && before) } as const
    setImmediate(() => agent.session?.answerPending(request.requestId, answer))
    return true
  }
  /**
   * Tells if a request is accepted because the thread has full access. That is done here for agents that have no such mode
   * themselves. A custom agent's rules take precedence.
   */
  private isGranted({ planApproval }: PermissionRequest): boolean {
    return (
      mayDoAll(this.thread.rights) &&
      !planApproval &&
      !offersFullAccess(this.thread.record.view.configOptions)
    )
  }

  respond(requestId: string, answer: PendingAnswer, feedback?: string, from?: Origin): void {
    const { agent, files, queue, record, work } = this.thread
    const { view } = record
    files.refuseOvertaken(requestId, answer)
    const asked = view.pendingPermissions.find(request => request.requestId === requestId)
    const chosen = asked?.options.find(({ id }) => id === answer.optionId)
    if (chosen?.kind === 'allow_always') record.details.allowedForGood = true
    this.hasRefused ||=
      !feedback?.trim() && (answer.action !== 'accept' || !!chosen?.kind.startsWith('reject'))
    const said = feedback?.trim() ? { ...toSteering(feedback), ...from } : null
    if (said) queue.add(said)
    if (agent.session?.answerPending(requestId, answer)) return
    const recovered = answerRecovered(view, requestId, answer)
    if (!recovered) {
      // If the answer fails, the page still has the person's text.
      if (said) queue.drop(said)
      throw new Error('This was answered already.')
    }
    const { kind: inputKind, shown, told, allowed, source } = recovered
    recordAnswer(record, {
      kind: 'pending-input-resolved',
      inputKind,
      requestId,
      reason: REASONS[answer.action],
    })
    record.change(() => resolvePendingInput(view, inputKind, requestId, 'stale'))
    if (answer.action === 'cancel') {
      queue.continue()
      return record.tellSummary()
    }
    // An agent whose plan mode is an option of its own doesn't ask again for the approval that would end it.
    if (source && findPlanOption(view.configOptions)?.category !== 'mode')
      record.change(() => (view.mode = 'agent'))
    // If the person wrote an answer, it is shown as the prompt. Otherwise, a generated text is shown.
    const prompt = said
      ? { ...said, modelText: `${said.text}\n\n${told}` }
      : { ...toSteering(shown), modelText: told, source, ...from }
    if (!work.isWorking) this.host.begin(prompt, { recordHistory: !!said })
    else if (!said) queue.add(prompt)
    this.allowedBefore = allowed
  }
  /**
   * Refuses a request for permission because the person wrote a prompt instead of answering. Does nothing if it was answered
   * already.
   */
  refuse({ optionId, requestId }: RefusedRequest): void {
    const action = optionId ? 'decline' : 'cancel'
    if (isPendingInput(this.thread.record.view, requestId))
      this.respond(requestId, { action, optionId, answers: {} })
  }
}
