import { randomUUID } from 'node:crypto'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { PendingClientTool } from '@shared/ai/session-records.ts'
import type { ClientToolResult, OpenClientToolCall } from '@shared/contract/assistant.ts'
import { type Client, OWN_WINDOW } from '../../clients.ts'
import type { Backend } from '../../service.ts'
import { mayDoAll } from '../thread-rights.ts'
import type { Threads } from '../threads.ts'

/** Longest time until an agent gets an answer. After five minutes, the agent itself would stop waiting. */
export const ANSWER_MS = 280_000

/** Longest time that a call waits in its thread's queue. */
const QUEUED_MS = 600_000
/** Longest time that the next call has to wait after an agent has given up on one that the page still works on. */
const HELD_MS = 120_000

const STILL_RUNNING =
  'This takes longer than expected and may still go on. Look at how it stands before you try again.'
const UNANSWERED = 'The person has not answered in time, and nothing was done. Ask them before you try again.'
const DEVICE_GONE = 'The device from which the person asked for this is no longer connected.'

export interface ClientToolRequest {
  name: string
  title: string
  input: Record<string, unknown>
  /** Aborted when the agent no longer waits for the answer. */
  signal: AbortSignal | undefined
  /**
   * True sends the call to the page on which the person wrote the prompt. On a phone, that page has fewer rights than the app's
   * own window.
   */
  isForAsker?: boolean
}
interface Call {
  threadId: string
  /** The paired device, such as a phone, that gets the call. Null for the app's own window. */
  device: string | null
  /** True if the call was made during a turn of the thread. It is dropped when that turn ends. */
  isOfTurn: boolean
  tool: PendingClientTool
  /** The page that has begun to work on the call. */
  taker?: Client
  /** True once the agent has got an answer, or no longer waits for one. */
  isSettled: boolean
  settle: (result: ClientToolResult) => void
  timer: NodeJS.Timeout | undefined
}

const refuse = (error: string): ClientToolResult => ({ success: false, output: {}, error })

/**
 * Calls from agents that are carried out by a page. The page gets one call of a thread at a time, and the next when it has
 * finished. Each call gets exactly one answer, either from the page or, after a timeout, from here.
 */
export class ClientToolCalls {
  /** Calls by thread. The page works on the first one, the others wait. */
  private readonly waiting = new Map<string, Call[]>()
  /** For each thread, the paired device on which the person last used it. Missing if that was the app's own window. */
  private readonly askers = new Map<string, string>()
  /** The connected page of each paired device. A locked phone disconnects, and is another client when it comes back. */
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

  /**
   * Remembers where the person uses a thread. If a turn was begun on a paired device, it keeps that device's rights until it
   * ends.
   */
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
          ...(this.mayRun(threadId) && { mayRun: true }),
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

  private mayRun(threadId: string): boolean {
    const rights = this.threads.find(threadId)?.rights
    if (!rights) return false
    return rights.agent ? this.threads.findTools(rights)?.execute === 'allow' : mayDoAll(rights)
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
  /** Sends an event to the page that gets the call. A device that is disconnected asks for its calls when it is back. */
  private tell({ device, threadId }: Call, event: AiSessionEvent): void {
    const page = this.pageOf(device)
    const sessionKey = this.sessionOf(threadId)
    this.backend.emit('ai-session:event', { sessionKey, event }, page ? [page] : [])
  }
  /** Ends the agent's wait for an answer. If a page works on the call already, the call stays open until that has finished. */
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

  /** Lists the calls that wait for a page which has just connected. */
  list(page = OWN_WINDOW): OpenClientToolCall[] {
    if (page.device !== null) this.pages.set(page.device, page)
    // If two pages are open on one device, a call stays with the page that has begun to work on it.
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
  /**
   * Called by a page before it works on a call. Returns true only for the first page, and only while the agent waits, so that
   * each call is carried out once.
   */
  take(requestId: string, page = OWN_WINDOW): boolean {
    const call = this.find(requestId, page)
    if (!call || call.taker) return false
    call.taker = page
    return true
  }
  /** Shows that the thread waits for the person, because the page asks them something before it carries out the call. */
  ask(requestId: string, question: { title: string; summary: string }, page = OWN_WINDOW): void {
    const call = this.find(requestId, page)
    const thread = call && this.threads.find(call.threadId)
    if (!thread) return
    thread.record.change(view => (view.pendingClientTool = { ...call.tool, question, askedAtMs: Date.now() }))
    const told = { requestId, toolTitle: question.title, toolKind: 'other', options: [] }
    thread.notify({ kind: 'permission-request', ...told })
  }
  /** Passes the page's answer to the agent. Answers to calls that have ended are ignored. */
  respond(requestId: string, result: ClientToolResult, page = OWN_WINDOW): void {
    const call = this.find(requestId, page)
    if (call) this.release(call, result)
  }
  /** Ends all calls that were made during a turn, because the turn is over. */
  drop(threadId: string): void {
    for (const call of this.waiting.get(threadId)?.toReversed() ?? [])
      if (call.isOfTurn) this.giveUp(call, 'The turn that asked for this is over.')
  }
}
