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
import type { QuestionAnswers } from '@shared/ai/session-records.ts'
import { readPlainFileSync } from '../read-plain-file.ts'
import { toElicitationContent, toQuestions } from './elicitation.ts'
import {
  parentCallOf,
  shortenOutput,
  shortenTitle,
  shownDiffs,
  toJsonText,
  toLocations,
  toolText,
} from './tool-texts.ts'

export interface PendingAnswer {
  action: 'accept' | 'decline' | 'cancel'
  optionId?: string
  answers: QuestionAnswers
  /** Who answered, if it wasn't the person. */
  by?: 'turn'
}

const REASONS = { accept: 'accepted', decline: 'rejected', cancel: 'cancelled' }

/** The first answer is the one that Enter gives: it grants no more than what was asked. */
const narrowestFirst = (options: readonly PermissionOption[]): PermissionOption[] => [
  ...options.filter(({ kind }) => kind === 'allow_once'),
  ...options.filter(({ kind }) => kind !== 'allow_once'),
]
/** Some agents only ask whether they may use the tool with which they leave their planning. */
const asksAboutPlan = ({ toolCallId }: ToolCallUpdate): boolean => /^exit_plan_mode(?:_|$)/.test(toolCallId)
const MAX_PLAN = 200_000
/** The plan that is to be approved: as an argument, or in a file that is named. */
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

/** The option that an answer chooses. An answer without one takes the narrowest that fits it. */
function chooseOption(
  options: readonly PermissionOption[],
  { action, by, optionId }: PendingAnswer,
): PermissionOption | undefined {
  // Only the end of its turn is told as one: from a person, the agent would stop as well.
  if (by === 'turn') return undefined
  const kind = action === 'accept' ? 'allow_once' : 'reject_once'
  const fitting = options.filter(option => action === 'accept' || option.kind.startsWith('reject'))
  return fitting.find(option =>
    optionId === undefined ? option.kind === kind : option.optionId === optionId,
  )
}

/** What an agent asks the person; the agent waits until it is answered. */
export class PendingRequests {
  private readonly waiting = new Map<string, (answer: PendingAnswer) => void>()

  constructor(private readonly tell: (event: AiSessionEvent) => void) {}

  /** False when nothing of that id waits. */
  answer(requestId: string, answer: PendingAnswer): boolean {
    const settle = this.waiting.get(requestId)
    settle?.(answer)
    return settle !== undefined
  }
  cancelAll(): void {
    for (const settle of this.waiting.values()) settle({ action: 'cancel', answers: {}, by: 'turn' })
  }

  /** `judge` says how the answer is told of. */
  private wait(
    event: Extract<AiSessionEvent, { kind: 'permission-request' | 'question-request' }>,
    judge: (answer: PendingAnswer) => PendingAnswer['action'],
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

  async askPermission({ toolCall, options }: RequestPermissionRequest): Promise<RequestPermissionResponse> {
    const subagent = parentCallOf(toolCall)
    const answer = await this.wait(
      {
        kind: 'permission-request',
        requestId: randomUUID(),
        toolCallId: toolCall.toolCallId,
        ...(subagent && { subagentSessionId: subagent }),
        toolTitle: shortenTitle(toolCall.title || 'Use a tool'),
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
    const option = chooseOption(options, answer)
    return { outcome: option ? { outcome: 'selected', optionId: option.optionId } : { outcome: 'cancelled' } }
  }

  async askQuestion(request: CreateElicitationRequest): Promise<CreateElicitationResponse> {
    const event = {
      kind: 'question-request',
      requestId: randomUUID(),
      source: 'elicitation',
      // With a link it is the question itself.
      message: request.mode === 'url' ? null : shortenOutput(String(request.message ?? '')),
      questions: toQuestions(request),
      createdAtMs: Date.now(),
    } as const
    const { action, answers } = await this.wait(event, given => given.action)
    if (action !== 'accept' || request.mode === 'url') return { action }
    return { action, content: toElicitationContent(answers) as never }
  }
}
