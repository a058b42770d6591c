import { randomUUID } from 'node:crypto'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import type { PendingClientTool } from '@shared/ai/session-records.ts'
import type { ClientToolResult, OpenClientToolCall } from '@shared/contract/assistant.ts'
import { type Client, OWN_WINDOW } from '../../clients.ts'
import type { Backend } from '../../service.ts'
import type { Threads } from '../threads.ts'

/** Agents' own clients give up after five minutes, and then nobody hears an answer any more. */
const ANSWER_MS = 280_000

/** So long a call waits for the one before it. */
const QUEUED_MS = 600_000
/** So long the next one waits for a page that goes on with what its agent has given up. */
const HELD_MS = 120_000

const STILL_RUNNING =
  'This takes longer than expected and may still go on. Look at how it stands before you try again.'
const UNANSWERED = 'The person has not answered in time, and nothing was done. Ask them before you try again.'
const DEVICE_GONE = 'The device from which the person asked for this is no longer connected.'

export interface ClientToolRequest {
  name: string
  title: string
  input: Record<string, unknown>
  /** The agent doesn't wait any longer. */
  signal: AbortSignal | undefined
  /** For the page from which the person asked, which may be one that can do less than the program's own. */
  isForAsker?: boolean
}
interface Call {
  threadId: string
  /** The only page that hears of it. */
  page: Client
  /** It came in the middle of a turn, and goes with it. */
  isOfTurn: boolean
  tool: PendingClientTool
  isTaken: boolean
  /** The agent has its answer, or wants none any more. */
  isSettled: boolean
  settle: (result: ClientToolResult) => void
  timer: NodeJS.Timeout | undefined
}

const refuse = (error: string): ClientToolResult => ({ success: false, output: {}, error })

/**
 * What agents ask of the page. A thread has one open call at a time, the next one is told when the page is done with it,
 * and each is answered once: by the page, or here when it can't be.
 */
export class ClientToolCalls {
  /** The first of each thread is the open one. */
  private readonly waiting = new Map<string, Call[]>()
  /** By thread the device from which the person asked last, if it was one. */
  private readonly askers = new Map<string, Client>()
  private readonly gone = new WeakSet<Client>()

  constructor(
    private readonly threads: Threads,
    private readonly backend: Pick<Backend, 'emit' | 'onClientGone'>,
  ) {
    backend.onClientGone(client => {
      this.gone.add(client)
      for (const call of [...this.waiting.values()].flat())
        if (call.page === client) this.release(call, refuse(DEVICE_GONE))
    })
  }

  /** Somebody asks something of a thread. What a device has begun is done by its rights to the end. */
  noteAsker(threadId: string, client: Client): void {
    if (client.device !== null) this.askers.set(threadId, client)
    else if (!this.isBusy(threadId)) this.askers.delete(threadId)
  }

  call(
    threadId: string,
    { input, isForAsker, name, signal, title }: ClientToolRequest,
  ): Promise<ClientToolResult> {
    const page = (isForAsker && this.askers.get(threadId)) || OWN_WINDOW
    if (this.gone.has(page)) return Promise.resolve(refuse(DEVICE_GONE))
    return new Promise(resolve => {
      const call: Call = {
        threadId,
        page,
        tool: { requestId: randomUUID(), toolName: name, toolTitle: title, input },
        isOfTurn: this.isBusy(threadId),
        isTaken: false,
        isSettled: false,
        settle(result) {
          call.isSettled = true
          resolve(result)
        },
        timer: undefined,
      }
      const queue = this.waiting.get(threadId) ?? []
      this.waiting.set(threadId, [...queue, call])
      if (queue.length) this.endAfter(QUEUED_MS, call)
      else this.announce(call)
      const leave = () => this.giveUp(call, 'The agent stopped waiting.')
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
  private endAfter(time: number, call: Call): void {
    clearTimeout(call.timer)
    call.timer = setTimeout(() => {
      if (!call.isTaken || call.isSettled) return this.release(call, refuse(UNANSWERED))
      call.settle(refuse(STILL_RUNNING))
      this.endAfter(HELD_MS, call)
    }, time)
  }
  private announce(call: Call): void {
    const { page, threadId, tool } = call
    this.endAfter(ANSWER_MS, call)
    this.threads.find(threadId)?.record.change(view => (view.pendingClientTool = tool))
    const event = { kind: 'client-tool-call' as const, threadId, ...tool }
    this.backend.emit('ai-session:event', { sessionKey: this.sessionOf(threadId), event }, [page])
  }
  /** Nobody wants the answer any more. What a page has begun with keeps its place until that is over. */
  private giveUp(call: Call, reason: string): void {
    if (!call.isTaken) return this.release(call, refuse(reason))
    if (!call.isSettled) call.settle(refuse(reason))
    if (!this.isOpen(call)) return
    this.tellEnded(call)
    this.endAfter(HELD_MS, call)
  }
  private isOpen(call: Call): boolean {
    return this.waiting.get(call.threadId)?.[0] === call
  }
  private tellEnded({ page, threadId, tool: { requestId } }: Call): void {
    const record = this.threads.find(threadId)?.record
    const wasAsked = !!record?.view.pendingClientTool?.question
    record?.change(view => (view.pendingClientTool = null))
    if (wasAsked) record!.tellSummary()
    const event = { kind: 'client-tool-ended' as const, requestId }
    this.backend.emit('ai-session:event', { sessionKey: this.sessionOf(threadId), event }, [page])
  }
  /** It is over, and the next one may come. */
  private release(call: Call, result: ClientToolResult): void {
    const { threadId } = call
    const queue = this.waiting.get(threadId) ?? []
    if (!queue.includes(call)) return
    clearTimeout(call.timer)
    const wasOpen = this.isOpen(call)
    const rest = queue.filter(other => other !== call)
    if (rest.length) this.waiting.set(threadId, rest)
    else this.waiting.delete(threadId)
    if (!call.isSettled) call.settle(result)
    if (!wasOpen) return
    this.tellEnded(call)
    if (rest[0]) this.announce(rest[0])
  }
  private find(requestId: string, page: Client): Call | undefined {
    return this.listOpen(page).find(({ tool }) => tool.requestId === requestId)
  }
  private listOpen(page: Client): Call[] {
    return [...this.waiting.values()].map(([open]) => open!).filter(call => call.page === page)
  }

  /** For a page that has just come. */
  list(page = OWN_WINDOW): OpenClientToolCall[] {
    return this.listOpen(page).map(({ isTaken, threadId, tool }) => ({
      sessionId: this.sessionOf(threadId),
      threadId,
      isTaken,
      ...tool,
    }))
  }
  /** True for the first who asks: only that page does what the call wants, and only while its agent waits. */
  take(requestId: string, page = OWN_WINDOW): boolean {
    const call = this.find(requestId, page)
    if (!call || call.isTaken) return false
    call.isTaken = true
    return true
  }
  /** The person is asked: whoever lists the thread says that it waits for them. */
  ask(requestId: string, question: { title: string; summary: string }, page = OWN_WINDOW): void {
    const call = this.find(requestId, page)
    const record = call && this.threads.find(call.threadId)?.record
    record?.change(view => (view.pendingClientTool = { ...call!.tool, question, askedAtMs: Date.now() }))
    record?.tellSummary()
  }
  /** An answer that comes twice, or to nobody, is no failure. */
  respond(requestId: string, result: ClientToolResult, page = OWN_WINDOW): void {
    const call = this.find(requestId, page)
    if (call) this.release(call, result)
  }
  /** The turn that asked is over. */
  drop(threadId: string): void {
    for (const call of this.waiting.get(threadId)?.toReversed() ?? [])
      if (call.isOfTurn) this.giveUp(call, 'The turn that asked for this is over.')
  }
}
