import { randomUUID } from 'node:crypto'
import type {
  CreateElicitationRequest,
  CreateElicitationResponse,
  PermissionOption,
  RequestPermissionRequest,
  RequestPermissionResponse,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AskUserQuestion, QuestionAnswers } from '@shared/ai/session-records.ts'
import { readPlainFileSync } from '../read-plain-file.ts'
import { toElicitationContent, toQuestions } from './elicitation.ts'
import { questionsIn, toPermissionAnswers } from './permission-questions.ts'
import {
  shortenOutput,
  shortenTitle,
  shownDiffs,
  toJsonText,
  toLocations,
  toolInWords,
  toolText,
} from './tool-texts.ts'

export interface PendingAnswer {
  action: 'accept' | 'decline' | 'cancel'
  optionId?: string
  answers: QuestionAnswers
  /** Set if the request is answered because its turn has ended, and not by the person. */
  by?: 'turn'
}

export type PersonRequest = Extract<AiSessionEvent, { kind: 'permission-request' | 'question-request' }>

const REASONS = { accept: 'accepted', decline: 'rejected', cancel: 'cancelled' }

/**
 * Sorts the options of a request so that "allow once" comes first. Enter chooses the first one, and it must grant no more than
 * was asked for.
 */
const narrowestFirst = (options: readonly PermissionOption[]): PermissionOption[] => [
  ...options.filter(({ kind }) => kind === 'allow_once'),
  ...options.filter(({ kind }) => kind !== 'allow_once'),
]
/** Tells if a request is about a plan. Some agents only ask for permission to use the tool that ends plan mode. */
const asksAboutPlan = ({ toolCallId }: ToolCallUpdate): boolean => /^exit_plan_mode(?:_|$)/.test(toolCallId)
const MAX_PLAN = 200_000
/** Finds the plan that the person has to approve. It is an argument of the call, or in a file that the call's title names. */
function planIn(call: ToolCallUpdate): string {
  const { plan } = (call.rawInput ?? {}) as { plan?: unknown }
  if (typeof plan === 'string') return plan
  const [path] = (asksAboutPlan(call) && /(?:\/|[a-z]:\\).*\.md$/i.exec(call.title ?? '')) || []
  try {
    return path ? (readPlainFileSync(path, MAX_PLAN)?.toString() ?? '') : ''
  } catch {
    return ''
  }
}

/** Finds the option that belongs to an answer. Without an `optionId`, it is the one that applies only once. */
function chooseOption(
  options: readonly PermissionOption[],
  { action, by, optionId }: PendingAnswer,
): PermissionOption | undefined {
  // If the turn has ended, the request is cancelled. That would be wrong for an answer by the person, because the agent would
  // stop.
  if (by === 'turn') return undefined
  const kind = action === 'accept' ? 'allow_once' : 'reject_once'
  const fitting = options.filter(option => action === 'accept' || option.kind.startsWith('reject'))
  return fitting.find(option =>
    optionId === undefined ? option.kind === kind : option.optionId === optionId,
  )
}

function outcomeOf(options: readonly PermissionOption[], answer: PendingAnswer): RequestPermissionResponse {
  const option = chooseOption(options, answer)
  return { outcome: option ? { outcome: 'selected', optionId: option.optionId } : { outcome: 'cancelled' } }
}

export class PendingRequests {
  private readonly waiting = new Map<string, (answer: PendingAnswer) => void>()

  constructor(private readonly tell: (event: AiSessionEvent) => void) {}

  get isWaiting(): boolean {
    return this.waiting.size > 0
  }

  /** Gives an answer to the agent. Returns false if the request is no longer open. */
  answer(requestId: string, answer: PendingAnswer): boolean {
    const settle = this.waiting.get(requestId)
    settle?.(answer)
    return settle !== undefined
  }
  cancelAll(): void {
    for (const settle of this.waiting.values()) settle({ action: 'cancel', answers: {}, by: 'turn' })
  }

  /** Shows a request to the person, and waits for the answer. `judge` returns the result that is shown for it. */
  wait(
    event: PersonRequest,
    judge: (answer: PendingAnswer) => PendingAnswer['action'] = ({ action }) => action,
  ): Promise<PendingAnswer> {
    const { requestId } = event
    const inputKind = event.kind === 'permission-request' ? 'permission' : 'question'
    return new Promise(done => {
      this.waiting.set(requestId, answer => {
        this.waiting.delete(requestId)
        const reason = REASONS[judge(answer)]
        const toolId = event.kind === 'permission-request' && reason === 'accepted' && event.toolCallId
        this.tell({
          kind: 'pending-input-resolved',
          inputKind,
          requestId,
          reason,
          resolvedBy: { kind: answer.by ?? 'user' },
          ...(toolId && { begins: { toolId, atMs: Date.now() } }),
        })
        done(answer)
      })
      this.tell(event)
    })
  }

  /** Asks for permission. `subagentSessionId` is the sub-agent that wants to do it. */
  async askPermission(
    { toolCall, options }: RequestPermissionRequest,
    subagentSessionId?: string,
  ): Promise<RequestPermissionResponse & { answers?: Record<string, string> }> {
    const questions = questionsIn(toolCall.rawInput)
    if (questions.length) {
      const given = await this.askAll(questions, subagentSessionId)
      return { ...outcomeOf(options, given), answers: toPermissionAnswers(given.answers) }
    }
    const toolDisplayTitle = toolInWords(toolCall.title ?? '')
    const answer = await this.wait(
      {
        kind: 'permission-request',
        requestId: randomUUID(),
        toolCallId: toolCall.toolCallId,
        ...(subagentSessionId && { subagentSessionId }),
        toolTitle: shortenTitle(toolCall.title || 'Use a tool'),
        ...(toolDisplayTitle && { toolDisplayTitle }),
        toolKind: toolCall.kind ?? 'other',
        toolContent: shortenOutput(toolText(toolCall.content) || planIn(toolCall)) || null,
        ...(asksAboutPlan(toolCall) && { planApproval: true }),
        detail: {
          rawInput: toJsonText(toolCall.rawInput) || null,
          diffs: shownDiffs(toolCall.content),
          locations: toLocations(toolCall.locations),
        },
        options: narrowestFirst(options).map(({ optionId: id, name, kind }) => ({
          id,
          title: shortenTitle(name),
          kind,
        })),
        createdAtMs: Date.now(),
      },
      given => {
        const option = chooseOption(options, given)
        if (!option) return 'cancel'
        return option.kind.startsWith('reject') ? 'decline' : 'accept'
      },
    )
    return outcomeOf(options, answer)
  }

  private askAll(
    questions: AskUserQuestion[],
    subagentSessionId?: string,
    message: string | null = null,
  ): Promise<PendingAnswer> {
    return this.wait({
      kind: 'question-request',
      requestId: randomUUID(),
      source: 'elicitation',
      message,
      questions,
      ...(subagentSessionId && { subagentSessionId }),
      createdAtMs: Date.now(),
    })
  }

  async askQuestion(
    request: CreateElicitationRequest,
    subagentSessionId?: string,
  ): Promise<CreateElicitationResponse> {
    // If the person has to open a link, the message is the question itself.
    const message = request.mode === 'url' ? null : shortenOutput(String(request.message ?? ''))
    const { action, answers } = await this.askAll(toQuestions(request), subagentSessionId, message)
    if (action !== 'accept' || request.mode === 'url') return { action }
    return { action, content: toElicitationContent(answers) as never }
  }
}
