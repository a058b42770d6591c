import { randomUUID } from 'node:crypto'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import type { PendingClientTool } from '@shared/ai/session-records.ts'
import type { ClientToolResult, OpenClientToolCall } from '@shared/contract/assistant.ts'
import type { Backend } from '../../service.ts'
import type { Threads } from '../threads.ts'

/** Agents' own clients give up after five minutes, and then nobody hears an answer any more. */
const ANSWER_MS = 280_000

const STILL_RUNNING =
  'This takes longer than expected and may still go on. Look at how it stands before you try again.'
const UNANSWERED = 'The person has not answered in time, and nothing was done. Ask them before you try again.'

export interface ClientToolRequest {
  name: string
  title: string
  input: Record<string, unknown>
  /** The agent doesn't wait any longer. */
  signal: AbortSignal | undefined
}
interface Call {
  threadId: string
  /** It came in the middle of a turn, and goes with it. */
  isOfTurn: boolean
  tool: PendingClientTool
  isTaken: boolean
  settle: (result: ClientToolResult) => void
}

const refuse = (error: string): ClientToolResult => ({ success: false, output: {}, error })

/**
 * What agents ask of the page. A thread has one open call at a time, the next one is told after its answer, and each is
 * answered once: by the page, or here when it can't be.
 */
export class ClientToolCalls {
  /** The first of each thread is the open one. */
  private readonly waiting = new Map<string, Call[]>()

  constructor(
    private readonly threads: Threads,
    private readonly backend: Pick<Backend, 'emit'>,
  ) {}

  call(threadId: string, { input, name, signal, title }: ClientToolRequest): Promise<ClientToolResult> {
    return new Promise(resolve => {
      const call: Call = {
        threadId,
        tool: { requestId: randomUUID(), toolName: name, toolTitle: title, input },
        isOfTurn: this.isBusy(threadId),
        isTaken: false,
        settle(result) {
          clearTimeout(late)
          resolve(result)
        },
      }
      const late = setTimeout(
        () => this.end(call, refuse(call.isTaken ? STILL_RUNNING : UNANSWERED)),
        ANSWER_MS,
      )
      const queue = this.waiting.get(threadId) ?? []
      this.waiting.set(threadId, [...queue, call])
      if (!queue.length) this.announce(call)
      const leave = () => this.end(call, refuse('The agent stopped waiting.'))
      if (signal?.aborted) leave()
      else signal?.addEventListener('abort', leave)
    })
  }

  private isBusy(threadId: string): boolean {
    const view = this.threads.find(threadId)?.record.view
    return !!view && isSessionBusy(view)
  }
  private sessionOf(threadId: string): string {
    return this.threads.find(threadId)?.record.view.backendSessionId ?? threadId
  }
  private announce({ threadId, tool }: Call): void {
    this.threads.find(threadId)?.record.change(view => (view.pendingClientTool = tool))
    const event = { kind: 'client-tool-call' as const, threadId, ...tool }
    this.backend.emit('ai-session:event', { sessionKey: this.sessionOf(threadId), event })
  }
  private end(call: Call, result: ClientToolResult): void {
    const { threadId, tool } = call
    const queue = this.waiting.get(threadId) ?? []
    if (!queue.includes(call)) return
    const rest = queue.filter(other => other !== call)
    if (rest.length) this.waiting.set(threadId, rest)
    else this.waiting.delete(threadId)
    call.settle(result)
    if (queue[0] !== call) return
    const { requestId } = tool
    const record = this.threads.find(threadId)?.record
    const wasAsked = !!record?.view.pendingClientTool?.question
    record?.change(view => (view.pendingClientTool = null))
    if (wasAsked) record!.tellSummary()
    const event = { kind: 'client-tool-ended' as const, requestId }
    this.backend.emit('ai-session:event', { sessionKey: this.sessionOf(threadId), event })
    if (rest[0]) this.announce(rest[0])
  }
  private find(requestId: string): Call | undefined {
    return this.listOpen().find(({ tool }) => tool.requestId === requestId)
  }
  private listOpen(): Call[] {
    return [...this.waiting.values()].map(([open]) => open!)
  }

  /** For a page that has just come. */
  list(): OpenClientToolCall[] {
    return this.listOpen().map(({ isTaken, threadId, tool }) => ({
      sessionId: this.sessionOf(threadId),
      threadId,
      isTaken,
      ...tool,
    }))
  }
  /** True for the first who asks: only that page does what the call wants, and only while its agent waits. */
  take(requestId: string): boolean {
    const call = this.find(requestId)
    if (!call || call.isTaken) return false
    call.isTaken = true
    return true
  }
  /** The person is asked: whoever lists the thread says that it waits for them. */
  ask(requestId: string, question: { title: string; summary: string }): void {
    const call = this.find(requestId)
    const record = call && this.threads.find(call.threadId)?.record
    record?.change(view => (view.pendingClientTool = { ...call!.tool, question, askedAtMs: Date.now() }))
    record?.tellSummary()
  }
  /** An answer that comes twice, or to nobody, is no failure. */
  respond(requestId: string, result: ClientToolResult): void {
    const call = this.find(requestId)
    if (call) this.end(call, result)
  }
  /** The turn that asked is over. */
  drop(threadId: string): void {
    for (const call of this.waiting.get(threadId)?.toReversed() ?? [])
      if (call.isOfTurn) this.end(call, refuse('The turn that asked for this is over.'))
  }
}
