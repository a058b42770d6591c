import { randomUUID } from 'node:crypto'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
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
  /** The only device whose page hears of it; null for the program's own window. */
  device: string | null
  /** It came in the middle of a turn, and goes with it. */
  isOfTurn: boolean
  tool: PendingClientTool
  /** The page that does it. */
  taker?: Client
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
  private readonly askers = new Map<string, string>()
  /** The page of each device that is there now. A phone leaves whenever it is locked, and comes back with another one. */
  private readonly pages = new Map<string, Client>()
  private readonly gone = new WeakSet<Client>()

  constructor(
    private readonly threads: Threads,
    private readonly backend: Pick<Backend, 'emit' | 'onClientGone'>,
  ) {
    backend.onClientGone(client => {
      this.gone.add(client)
      if (this.pageOf(client.device) === client) this.pages.delete(client.device!)
    })
  }
  private pageOf(device: string | null): Client | undefined {
    return device === null ? OWN_WINDOW : this.pages.get(device)
  }

  /** Somebody asks something of a thread. What a device has begun is done by its rights to the end. */
  noteAsker(threadId: string, client: Client): void {
    if (client.device !== null) {
      this.pages.set(client.device, client)
      this.askers.set(threadId, client.device)
    } else if (!this.isBusy(threadId)) this.askers.delete(threadId)
  }

  call(
    threadId: string,
    { input, isForAsker, name, signal, title }: ClientToolRequest,
  ): Promise<ClientToolResult> {
    const device = (isForAsker && this.askers.get(threadId)) || null
    return new Promise(resolve => {
      const call: Call = {
        threadId,
        device,
        tool: {
          requestId: randomUUID(),
          toolName: name,
          toolTitle: title,
          input,
          ...(device !== null && { isOnDevice: true }),
        },
        isOfTurn: this.isBusy(threadId),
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
      if (!call.taker || call.isSettled)
        return this.release(call, refuse(this.pageOf(call.device) ? UNANSWERED : DEVICE_GONE))
      call.settle(refuse(STILL_RUNNING))
      this.endAfter(HELD_MS, call)
    }, time)
  }
  private announce(call: Call): void {
    const { threadId, tool } = call
    this.endAfter(ANSWER_MS, call)
    this.threads.find(threadId)?.record.change(view => (view.pendingClientTool = tool))
    this.tell(call, { kind: 'client-tool-call', threadId, ...tool })
  }
  /** A device that is away asks for its calls when it is back. */
  private tell({ device, threadId }: Call, event: AiSessionEvent): void {
    const page = this.pageOf(device)
    const sessionKey = this.sessionOf(threadId)
    this.backend.emit('ai-session:event', { sessionKey, event }, page ? [page] : [])
  }
  /** Nobody wants the answer any more. What a page has begun with keeps its place until that is over. */
  private giveUp(call: Call, reason: string): void {
    if (!call.taker) return this.release(call, refuse(reason))
    if (!call.isSettled) call.settle(refuse(reason))
    if (!this.isOpen(call)) return
    this.tellEnded(call)
    this.endAfter(HELD_MS, call)
  }
  private isOpen(call: Call): boolean {
    return this.waiting.get(call.threadId)?.[0] === call
  }
  private tellEnded(call: Call): void {
    const { threadId, tool } = call
    const record = this.threads.find(threadId)?.record
    const wasAsked = !!record?.view.pendingClientTool?.question
    record?.change(view => (view.pendingClientTool = null))
    if (wasAsked) record!.tellSummary()
    this.tell(call, { kind: 'client-tool-ended', requestId: tool.requestId })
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
  private listOpen({ device }: Client): Call[] {
    return [...this.waiting.values()].map(([open]) => open!).filter(call => call.device === device)
  }

  /** For a page that has just come. */
  list(page = OWN_WINDOW): OpenClientToolCall[] {
    if (page.device !== null) this.pages.set(page.device, page)
    // A device may show two pages, of which the other goes on with what it has begun.
    const isElsewhere = ({ taker }: Call) => taker && taker !== page && !this.gone.has(taker)
    return this.listOpen(page)
      .filter(call => !isElsewhere(call))
      .map(({ taker, threadId, tool }) => ({
        sessionId: this.sessionOf(threadId),
        threadId,
        isTaken: taker !== undefined,
        ...tool,
      }))
  }
  /** True for the first who asks: only that page does what the call wants, and only while its agent waits. */
  take(requestId: string, page = OWN_WINDOW): boolean {
    const call = this.find(requestId, page)
    if (!call || call.taker) return false
    call.taker = page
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
