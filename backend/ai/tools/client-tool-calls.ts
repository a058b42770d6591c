import { randomUUID } from 'node:crypto'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { PendingClientTool } from '@shared/ai/session-records.ts'
import type { ClientToolResult, OpenClientToolCall } from '@shared/contract/assistant.ts'
import { type Client, OWN_WINDOW } from '../../clients.ts'
import type { Backend } from '../../service.ts'
import type { Threads } from '../threads.ts'

/** Agents' MCP clients time out after five minutes, so the answer must come earlier. */
const ANSWER_MS = 280_000

/** Longest time that a call waits in the queue. */
const QUEUED_MS = 600_000
/** Longest time that a call blocks the queue after its agent has given up, while the page still works on it. */
const HELD_MS = 120_000

const STILL_RUNNING =
  'This takes longer than expected and may still go on. Look at how it stands before you try again.'
const UNANSWERED = 'The person has not answered in time, and nothing was done. Ask them before you try again.'
const DEVICE_GONE = 'The device from which the person asked for this is no longer connected.'

export interface ClientToolRequest {
  name: string
  title: string
  input: Record<string, unknown>
  /** Aborted when the agent stops waiting. */
  signal: AbortSignal | undefined
  /** Sends the call to the page that the person asked from. On a device, that page has fewer rights than the app's own window. */
  isForAsker?: boolean
}
interface Call {
  threadId: string
  /** The only device that gets the call; null for the app's own window. */
  device: string | null
  /** The call began during a turn, and ends with it. */
  isOfTurn: boolean
  tool: PendingClientTool
  /** The page that runs the call. */
  taker?: Client
  /** The agent has its answer, or has stopped waiting. */
  isSettled: boolean
  settle: (result: ClientToolResult) => void
  timer: NodeJS.Timeout | undefined
}

const refuse = (error: string): ClientToolResult => ({ success: false, output: {}, error })

/**
 * Calls from agents to the page. Each thread has one open call at a time; the next one is sent when the page has finished. Every
 * call gets exactly one answer, from the page or from here.
 */
export class ClientToolCalls {
  /** Calls by thread. The first one is open, the others are queued. */
  private readonly waiting = new Map<string, Call[]>()
  /** The device from which the person last used each thread, if it was one. */
  private readonly askers = new Map<string, string>()
  /** The connected page of each device. A locked phone disconnects, and comes back as another client. */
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

  /** Notes from which device the person uses a thread. The running turn of a device keeps that device's rights. */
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
  /** A disconnected device lists its calls when it is back. */
  private tell({ device, threadId }: Call, event: AiSessionEvent): void {
    const page = this.pageOf(device)
    const sessionKey = this.sessionOf(threadId)
    this.backend.emit('ai-session:event', { sessionKey, event }, page ? [page] : [])
  }
  /** Ends the wait for an answer. A call that a page has begun stays open until the page has finished. */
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

  /** The open calls for a page that has just connected. */
  list(page = OWN_WINDOW): OpenClientToolCall[] {
    if (page.device !== null) this.pages.set(page.device, page)
    // With two pages on one device, a call stays with the page that has begun it.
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
  /** Returns true for the first page only, and only while the agent waits: each call runs once. */
  take(requestId: string, page = OWN_WINDOW): boolean {
    const call = this.find(requestId, page)
    if (!call || call.taker) return false
    call.taker = page
    return true
  }
  /** Marks the thread as waiting for the person. */
  ask(requestId: string, question: { title: string; summary: string }, page = OWN_WINDOW): void {
    const call = this.find(requestId, page)
    const record = call && this.threads.find(call.threadId)?.record
    record?.change(view => (view.pendingClientTool = { ...call!.tool, question, askedAtMs: Date.now() }))
    record?.tellSummary()
  }
  /** Ignores answers to calls that have ended. */
  respond(requestId: string, result: ClientToolResult, page = OWN_WINDOW): void {
    const call = this.find(requestId, page)
    if (call) this.release(call, result)
  }
  /** Ends the calls of a turn that is over. */
  drop(threadId: string): void {
    for (const call of this.waiting.get(threadId)?.toReversed() ?? [])
      if (call.isOfTurn) this.giveUp(call, 'The turn that asked for this is over.')
  }
}
