/*
 * Opens a message channel to a frame when it has loaded, answers the calls that arrive there, and
 * passes events to the frame's subscriptions. A message goes through `take`, which counts and
 * checks it and reserves a place, then through `answer`, which picks the option or helper for the
 * method; the result or error goes back under the same id. Errors of the frame's scripts come as
 * window messages instead, but count towards the same limit. Once closed, a bridge stays closed:
 * `dispose` ends it quietly, while `fail` also tells the owner through `invalidate`.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import {
  type ExtensionFrameCall,
  type ExtensionFrameContext,
  type ExtensionFrameMessage,
  type ExtensionFrameVisibility,
  fitsFrameMessage,
  FRAME_LIMITS,
  isId,
  readFrameCall,
  readFrameRequest,
  readOnlyArgument,
  SETUP_METHODS,
  type SetupMethod,
} from '@/model/extensions/frame-protocol.ts'
import type { ExtensionThemeSnapshot } from '@/model/extensions/theme-snapshot.ts'

export type FrameElement = HTMLElement & { readonly contentWindow: Window | null }
export interface ExtensionFrameBridgeOptions {
  frame: () => FrameElement | null
  context: () => ExtensionFrameContext
  theme: () => ExtensionThemeSnapshot | null
  visibility: () => ExtensionFrameVisibility
  request: (id: string, value: unknown, projectId: string | undefined) => Promise<unknown>
  openLink: (url: string) => Promise<void>
  setup?: (method: SetupMethod, args: unknown) => Promise<unknown>
  invalidate: (reason: string) => void
  /** Called with each error that a script of the frame doesn't handle. */
  noteError: (message: string) => void
  onReady: () => void
}
export interface ExtensionFrameBridge {
  onLoad: () => void
  update: (method: 'onVisibilityChange' | 'onThemeChange', value: unknown) => void
  dispose: (reason?: string) => void
}

/**
 * A frame that never asks for the theme counts as ready after this time.
 */
const READY_MS = 1000
const MAX_URL = 2048
/** Maximum number of messages per second, valid or not. */
const MAX_MESSAGES = 1000
/** A message that is too large counts as this many, since it blocks the page as long. */
const OVERSIZED = 400
const SUBSCRIPTIONS = ['onContextChange', 'onThemeChange', 'onVisibilityChange']

/** The page's end of the channel to an extension's frame. All messages are untrusted. */
export function createExtensionFrameBridge(options: ExtensionFrameBridgeOptions): ExtensionFrameBridge {
  let port: MessagePort | null = null
  let isClosed = false
  let wasLoaded = false
  let isReady = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let taken = 0
  let takenSince = 0
  // Ids of the calls without an answer so far. The frame chooses them, so they are unique only
  // while they are in here.
  const running = new Set<number>()
  // Maps the subscription id that the frame chose to the method it subscribed to.
  const subscriptions = new Map<number, string>()

  function send(message: ExtensionFrameMessage): void {
    // A message that doesn't fit is dropped silently, so a caller that owes the frame an answer
    // must check the size first.
    if (!isClosed && fitsFrameMessage(message)) port?.postMessage(message)
  }
  function dispose(reason = 'Frame closed'): void {
    if (isClosed) return
    // This must come before `isClosed` is set, or `send` would drop it.
    send({ type: 'closed', reason })
    isClosed = true
    removeEventListener('message', hearError)
    clearTimeout(timer)
    port?.close()
    running.clear()
    subscriptions.clear()
  }
  function fail(reason: string): void {
    // Dispose first: `invalidate` may call `dispose` again, which then returns at once, and the
    // frame still gets this reason.
    dispose(reason)
    options.invalidate(reason)
  }
  function markReady(): void {
    if (isReady || isClosed) return
    isReady = true
    clearTimeout(timer)
    // The frame has got its colors just now. Wait two frames, until it has rendered with them.
    requestAnimationFrame(() => requestAnimationFrame(() => !isClosed && options.onReady()))
  }

  function subscribe(method: string, args: unknown): null {
    const id = readOnlyArgument(args, 'subscriptionId')
    if (!isId(id)) throw new Error('InvalidArguments')
    // Unsubscribing an unknown id is not an error and is answered with null too.
    if (method === 'unsubscribe') subscriptions.delete(id)
    else if (subscriptions.has(id) || subscriptions.size >= FRAME_LIMITS.subscriptions)
      throw new Error('TooManySubscriptions')
    else subscriptions.set(id, method)
    return null
  }
  function setUp(method: string, args: unknown): Promise<unknown> {
    if (options.context().kind !== 'setup' || !options.setup) throw new Error('NotSetupSession')
    // 'setup.beginSetup' and 'beginSetup' both lead to 'beginSetup'. The name is searched in the
    // list, so the setup option receives known methods only.
    const action = SETUP_METHODS.find(known => known === method.replace(/^setup\./, ''))
    if (!action) throw new Error('UnknownMethod')
    return options.setup(action, args)
  }
  async function answer({ args, method }: ExtensionFrameCall): Promise<unknown> {
    const getters: Record<string, () => unknown> = {
      getContext: options.context,
      getTheme: options.theme,
      getVisibility: options.visibility,
    }
    // Without `hasOwn`, a method called 'constructor' would find the one inherited from
    // `Object.prototype`.
    const get = Object.hasOwn(getters, method) ? getters[method] : undefined
    if (get) {
      if (args !== undefined) throw new Error('InvalidArguments')
      const value = get()
      if (value === null) throw new Error('ThemeUnavailable')
      return value
    }
    if (method === 'unsubscribe' || SUBSCRIPTIONS.includes(method)) return subscribe(method, args)
    if (method === 'beginSetup' || method.startsWith('setup.')) return setUp(method, args)
    if (method === 'openExternal') {
      const url = readOnlyArgument(args, 'url')
      if (typeof url !== 'string' || url.length > MAX_URL) throw new Error('InvalidArguments')
      await options.openLink(url)
      return null
    }
    if (method !== 'request') throw new Error('UnknownMethod')
    const request = readFrameRequest(args)
    if (!request) throw new Error('InvalidArguments')
    return options.request(request.id, request.value, request.projectId)
  }

  // Answers with an error without touching `running`, because the same id may belong to a call
  // that is still in progress.
  const refuse = (id: number, error: string) => send({ type: 'reply', id, error })
  function isFlood(weight: number): boolean {
    const now = performance.now()
    // The count starts again with the first message that comes more than a second after the last
    // start. Two oversized messages make 800 and pass; a third makes 1200 and is too much.
    if (now - takenSince > 1000) [taken, takenSince] = [0, now]
    taken += weight
    return taken > MAX_MESSAGES
  }
  async function take(message: unknown): Promise<void> {
    if (isClosed) return
    const call = readFrameCall(message)
    // Count before looking at the validity, so that invalid messages use up the limit as well.
    if (isFlood('isOversized' in call && call.isOversized ? OVERSIZED : 1)) return fail('TooManyRequests')
    if ('refused' in call) {
      // Null means that the message has no id to which an answer could be sent, so the channel is
      // closed.
      if (call.refused === null) fail('InvalidMessage')
      else refuse(call.refused, 'InvalidMessage')
      return
    }
    const { id, method } = call
    if (running.has(id) || running.size >= FRAME_LIMITS.calls) return refuse(id, 'TooManyRequests')
    running.add(id)
    try {
      // A method without a result is answered with null.
      const reply = { type: 'reply', id, value: (await answer(call)) ?? null } as const
      // `send` would drop a reply that is too large, and the frame would wait for it forever.
      send(fitsFrameMessage(reply) ? reply : { type: 'reply', id, error: 'MessageTooLarge' })
    } catch (error) {
      // 'Error: Error: Not today' becomes 'Not today'. If something other than an `Error` was
      // thrown, or no text is left, the frame gets 'RequestFailed'.
      const words = error instanceof Error && toErrorMessage(error).replace(/^(?:Error: *)+/, '')
      send({ type: 'reply', id, error: words || 'RequestFailed' })
    } finally {
      running.delete(id)
      // At this point the reply with the theme has been posted, so the wait for rendering can
      // begin.
      if (method === 'getTheme') markReady()
    }
  }

  /** Errors don't come through the channel, because the first ones may occur before it is open. */
  function hearError({ data, source }: MessageEvent<unknown>): void {
    if (!isPlainRecord(data) || data.type !== 'orvo:error' || typeof data.message !== 'string') return
    // Any window can post here, so compare the sender before counting, or other pages could use up
    // the frame's limit. Without a frame the right side is undefined, which doesn't equal a null
    // source either.
    if (source !== options.frame()?.contentWindow || isClosed) return
    if (isFlood(1)) fail('TooManyRequests')
    else options.noteError(data.message)
  }
  // This listens from the creation on, so a bridge must be disposed even if its frame never loads.
  addEventListener('message', hearError)

  return {
    onLoad() {
      if (isClosed) return
      // A second load may have brought another page into the frame, so close it.
      if (wasLoaded) return fail('reloaded')
      wasLoaded = true
      timer = setTimeout(markReady, READY_MS)
      const target = options.frame()?.contentWindow
      if (!target) return fail('FrameUnavailable')
      const channel = new MessageChannel()
      port = channel.port1
      port.addEventListener('message', ({ data }) => void take(data))
      port.addEventListener('messageerror', () => fail('InvalidMessage'))
      // The port holds back messages until this call, so the listeners above miss none.
      port.start()
      // A sandboxed frame has no origin, so `*` must be used.
      target.postMessage({ type: 'orvo:connect', v: 1 }, '*', [channel.port2])
    },
    update(method, value) {
      for (const [subscriptionId, wanted] of subscriptions)
        if (wanted === method) send({ type: 'event', subscriptionId, value })
    },
    dispose,
  }
}
