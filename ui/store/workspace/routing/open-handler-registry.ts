import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'
import {
  compareRouteCandidates,
  intentEnvironment,
  type OpenIntent,
  rankRoute,
  type RouteOptions,
  type RoutingCandidate,
  type RoutingEnvironment,
} from '@/model/workspace/panes/open-intents.ts'
import type { EnvLocation } from '@/model/workspace/panes/pane-environments.ts'
import type { OverlayType, PaneAddress } from '@/model/workspace/state.ts'
import { createKeyedEntries } from '../base/keyed-entries.ts'
import type { OpenPaneRequest } from '../panes/open-pane-request.ts'

type Kind = OpenIntent['kind']
type Answer = boolean | Promise<boolean>

/**
 * Handler of a mounted pane, such as for a file to open or text for an agent. `label`, `detail` and the address may be getters.
 */
export interface OpenHandler extends PaneAddress, RouteOptions {
  handlerId: string
  label: string
  detail: string
  kinds: readonly Kind[]
  env?: () => EnvLocation | null
  canHandle: (intent: OpenIntent) => boolean
  /** Gives the pane what it should open. Returns false if the pane refuses it after all. */
  handle: (intent: OpenIntent) => Answer
}
interface DeclaredPane {
  tabId: string
  node: LayoutLeaf
}
/** Describes what panes of a kind can receive. A pane that isn't mounted gets it later, when it is. */
export interface DeclaredOpenHandler extends RouteOptions {
  bindingKind: PaneBindingKind
  handlerId: string
  kinds: readonly Kind[]
  label: (pane: DeclaredPane) => string
  detail: (pane: DeclaredPane) => string
  canHandle: (intent: OpenIntent, pane: DeclaredPane) => boolean
}
/** A pane above which another pane can be shown. */
export interface OpenHost extends PaneAddress, Pick<RouteOptions, 'priority'> {
  hostId: string
  label: string
  env?: () => EnvLocation | null
  canHost: (request: OpenPaneRequest) => OverlayType | null | undefined
}
interface HandlerAddress {
  paneId: string
  handlerId: string
}
interface PendingOpenIntent extends HandlerAddress {
  intent: OpenIntent
  expiresAt: number
  onDeclined?: () => void
}

/**
 * Knows which panes can receive files, tasks or text. Computed values that use these functions are updated when panes are mounted
 * or unmounted.
 */
export interface OpenHandlerRegistry {
  register: (paneId: string, handler: OpenHandler) => () => void
  declare: (handler: DeclaredOpenHandler) => () => void
  registerOpenHost: (host: OpenHost) => () => void
  get: (paneId: string, handlerId: string) => OpenHandler | null
  has: (kind: Kind) => boolean
  /** Lists the panes that can receive something. The most suitable one comes first. */
  candidates: (intent: OpenIntent, environment?: RoutingEnvironment) => RoutingCandidate[]
  openHostCandidates: (
    request: OpenPaneRequest,
    environment: RoutingEnvironment,
  ) => { host: OpenHost; overlayType: OverlayType }[]
  /**
   * Gives a pane what it should open. If the pane isn't mounted yet, that waits for it, and the result is true, too. `onDeclined`
   * is called if the pane refuses it later.
   */
  deliver: (
    target: HandlerAddress,
    intent: OpenIntent,
    options?: { onDeclined?: () => void },
  ) => Promise<boolean>
}

const WAIT_MS = 5000
const keyOf = (...parts: string[]) => parts.join('\0')

export function createOpenHandlerRegistry(now: () => number = Date.now): OpenHandlerRegistry {
  const handlers = createKeyedEntries<OpenHandler>()
  const declared = createKeyedEntries<DeclaredOpenHandler>()
  const hosts = createKeyedEntries<OpenHost>()
  let waiting: PendingOpenIntent[] = []

  const get = (paneId: string, handlerId: string) => (paneId ? handlers.get(keyOf(paneId, handlerId)) : null)
  function dropExpired(): void {
    waiting = waiting.filter(({ expiresAt }) => expiresAt > now())
  }
  async function drain(paneId: string, handler: OpenHandler): Promise<void> {
    dropExpired()
    const isFor = (entry: PendingOpenIntent) =>
      entry.paneId === paneId && entry.handlerId === handler.handlerId
    const due = waiting.filter(isFor)
    if (!due.length) return
    waiting = waiting.filter(entry => !isFor(entry))
    // The pane may still be setting itself up after it was mounted.
    await Promise.resolve()
    for (const { intent, onDeclined } of due)
      try {
        if (!(await handler.handle(intent))) onDeclined?.()
      } catch (error) {
        // If the pane can't open one thing, it must still receive the others.
        console.error('[open-intents] a pane failed:', error)
      }
  }

  return {
    get,
    register(paneId, handler) {
      const remove = handlers.set(keyOf(paneId, handler.handlerId), handler)
      void drain(paneId, handler)
      return remove
    },
    declare: handler => declared.set(keyOf(handler.bindingKind, handler.handlerId), handler),
    registerOpenHost: host => hosts.set(keyOf(host.paneId, host.hostId), host),
    has: kind => handlers.list().some(({ kinds }) => kinds.includes(kind)),
    candidates(intent, environment = {}) {
      const wantedEnv = intentEnvironment(intent, environment)
      // Text may be selected in a pane outside of the workspace, such as the assistant's. That pane then counts as the focused
      // one.
      const origin = intent.kind === 'context' ? intent.contexts[0]?.origin : undefined
      const outside = origin?.paneId && !origin.tabId ? origin.paneId : null
      const place = outside ? { ...environment, focusedPaneId: outside } : environment
      const mounted = handlers.list().flatMap(handler => {
        const { handlerId, tabId, paneId, label, detail, icon, routing = 'default', priority } = handler
        if (!handler.kinds.includes(intent.kind) || !handler.canHandle(intent)) return []
        const rank = rankRoute({ tabId, paneId }, handler.env?.(), wantedEnv, place)
        const isSameTab = rank.isSameTab || paneId === outside
        return { handlerId, tabId, paneId, label, detail, icon, routing, priority, ...rank, isSameTab }
      })
      const others = (environment.layoutPanes?.() ?? []).flatMap(pane =>
        declared.list().flatMap(handler => {
          const { bindingKind, handlerId, icon, routing = 'default', priority } = handler
          const address = { tabId: pane.tabId, paneId: pane.node.id }
          if (bindingKind !== pane.node.binding?.kind || !handler.kinds.includes(intent.kind)) return []
          if (handlers.get(keyOf(address.paneId, handlerId)) || !handler.canHandle(intent, pane)) return []
          const [label, detail] = [handler.label(pane), handler.detail(pane)]
          const rank = rankRoute(address, null, wantedEnv, place, false)
          return { handlerId, ...address, label, detail, icon, routing, priority, ...rank }
        }),
      )
      return [...mounted, ...others]
        .toSorted(compareRouteCandidates)
        .map(({ priority: _, ...candidate }) => candidate)
    },
    openHostCandidates(request, environment) {
      const { source } = request
      const wantedEnv = (source && environment.envOf?.(source.tabId, source.paneId)) || null
      return hosts
        .list()
        .flatMap(host => {
          const overlayType = host.canHost(request)
          if (!overlayType) return []
          const rank = rankRoute(host, host.env?.(), wantedEnv, environment)
          return { host, overlayType, priority: host.priority, ...rank }
        })
        .toSorted(compareRouteCandidates)
        .map(({ host, overlayType }) => ({ host, overlayType }))
    },
    async deliver({ paneId, handlerId }, intent, { onDeclined } = {}) {
      const handler = get(paneId, handlerId)
      if (handler) return handler.handle(intent)
      dropExpired()
      waiting.push({ paneId, handlerId, intent, expiresAt: now() + WAIT_MS, onDeclined })
      return true
    },
  }
}

let registry: OpenHandlerRegistry | undefined
export function useOpenHandlerRegistry(): OpenHandlerRegistry {
  return (registry ??= createOpenHandlerRegistry())
}
