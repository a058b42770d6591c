/*
 * Connects terminal views with the backend. An open view registers interest in its pane,
 * subscribes to output and state events, and passes on those that belong to its pane and, for
 * output, to its session once that is known. Commands go the other way, marked with the pane and
 * the view. The interest registry is shared by all views of one API, so each connection must be
 * closed for its pane to drop out of the filter.
 */
import type { TerminalView } from '@shared/contract/terminals.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { type InterestFilter, MAX_TARGETS } from './interest-filters.ts'
import type { PlatformAdapter, Unsubscribe } from './platform-adapter.ts'
import type { TerminalApi, TerminalCallbacks, TerminalConnection, TerminalTarget } from './terminal-api.ts'

interface TerminalEvents {
  subscribe: PlatformAdapter['events']['subscribe']
  updateInterest: (filter: InterestFilter, strict: boolean) => Promise<void>
}

/** Tells the backend which terminals are shown, so that it sends their output. Counts how many components show each terminal. */
function createTerminalInterestRegistry(
  updateInterest: TerminalEvents['updateInterest'],
): TerminalApi['observe'] {
  // Sorted by last use. The backend only accepts a limited number, and the visible terminals must be among them.
  const targets = new Map<string, { target: TerminalTarget; count: number }>()

  function filter(): InterestFilter {
    // A map keeps the order of insertion, so the end holds the latest targets. The ids are sorted
    // afterwards, so that the order of use doesn't alter the filter.
    const newest = [...targets.values()].slice(-MAX_TARGETS).map(({ target }) => target)
    return {
      paneIds: newest.flatMap(target => ('paneId' in target ? target.paneId : [])).toSorted(),
      runtimeKeys: newest.flatMap(target => ('runtimeKey' in target ? target.runtimeKey : [])).toSorted(),
    }
  }
  // Failures are only logged here. `ready` sends the filter again with `strict` and lets a failure
  // reach its caller.
  const publish = (failure: string) =>
    void updateInterest(filter(), false).catch(error => console.error(failure, error))

  return target => {
    const key = JSON.stringify(target)
    const count = (targets.get(key)?.count ?? 0) + 1
    // Setting an existing key would keep its old place; deleting it first moves it to the end.
    targets.delete(key)
    targets.set(key, { target, count })
    publish('[terminal] interest acquisition failed:')
    let released = false
    return {
      async ready() {
        if (released) throw new Error('Terminal observer was released')
        await updateInterest(filter(), true)
        if (released) throw new Error('Terminal observer was released')
      },
      release() {
        if (released) return
        released = true
        // An observer that isn't released is still counted, so the entry exists. With two
        // observers of `p1`, the first release leaves a count of 1 and the second removes the
        // target.
        const held = targets.get(key)!
        if (--held.count === 0) targets.delete(key)
        publish('[terminal] interest release failed:')
      },
    }
  }
}

export function createTerminalApi(
  invoke: PlatformAdapter['backend']['invoke'],
  events: TerminalEvents,
): TerminalApi {
  const observe = createTerminalInterestRegistry(events.updateInterest)

  function open(
    { paneId, viewId, binding }: TerminalView & { binding?: PaneBinding },
    { onData, onState, onError }: TerminalCallbacks,
  ): TerminalConnection {
    const lease = observe({ paneId })
    const view = { paneId, viewId }
    const removers: Unsubscribe[] = []
    let closed = false
    let sessionId: string | null = null
    const report = (error: unknown) => onError?.(error)

    function follow(subscription: Promise<Unsubscribe>): void {
      // A subscription that resolves after the close is removed here, as `close` has already gone
      // through the list.
      subscription.then(remove => (closed ? remove() : removers.push(remove)), report)
    }
    follow(
      events.subscribe('terminal:data', chunk => {
        // This listener gets the output of all visible terminals, so it must pick its own.
        if (closed || chunk.paneId !== paneId || (sessionId !== null && chunk.sessionId !== sessionId)) return
        onData?.(chunk)
      }),
    )
    follow(
      events.subscribe('terminal:state', ({ state }) => {
        if (closed || state.paneId !== paneId) return
        // A state without a session keeps the known one. A new session replaces it, so its output
        // passes from then on.
        sessionId = state.sessionId ?? sessionId
        onState?.(state)
      }),
    )
    return {
      async attach(size, lines, wantsBlocks) {
        if (closed) throw new Error('Terminal connection was closed before attach')
        // The terminal is attached immediately, although the backend may not send its output yet: the shell of a new terminal
        // only starts with this command.
        const attachment = await invoke('terminal_attach', {
          ...view,
          binding: binding ?? null,
          ...size,
          lines,
          ...(wantsBlocks && { wantsBlocks }),
        })
        sessionId = attachment.sessionId ?? sessionId
        return attachment
      },
      async write(data) {
        // Empty input isn't sent. A failure goes to the caller, not to `onError`.
        return data && !closed ? invoke('write_terminal_input', { ...view, data }) : undefined
      },
      resize(cols, rows) {
        if (!closed && cols > 0 && rows > 0)
          invoke('resize_terminal_view', { ...view, cols, rows }).catch(report)
      },
      confirm(epoch, offset) {
        if (!closed) invoke('confirm_terminal_output', { ...view, epoch, offset }).catch(report)
      },
      close() {
        if (closed) return
        // Set first, so that late events and subscriptions see it.
        closed = true
        lease.release()
        for (const remove of removers) remove()
        invoke('detach_terminal_view', view).catch(report)
      },
    }
  }
  return { observe, open }
}
