import type { PaneContext } from '@shared/ai/prompt-records.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { type EnvLocation, isSameEnvLocation } from './pane-environments.ts'
import type { OverlayType, PaneAddress } from '../state.ts'

/** A path found on screen, with its line and column if given. */
export interface FileLinkTarget {
  kind: 'file'
  text: string
  path: string
  line: number | null
  column: number | null
}
/** The pane in which the action began, with its environment. */
export type IntentSource = PaneAddress & { env: EnvLocation | null }
/** An action that any suitable pane can handle. */
export type OpenIntent =
  | { kind: 'openFile'; link: FileLinkTarget; source: IntentSource | null; location: EnvLocation | null }
  | { kind: 'openTask'; projectId: string; taskId: string; source: IntentSource | null }
  | { kind: 'context'; contexts: PaneContext[]; promptText?: string }

/** The pane that shows the task in an overlay, or "pane" for a new tab. */
export type OpenTaskTarget = { host: { paneId: string }; overlayType: OverlayType } | 'pane'

/** An "explicit" target appears in menus but is never chosen automatically. */
export type IntentRouting = 'default' | 'explicit'
export interface RouteOptions {
  icon?: string
  routing?: IntentRouting
  /** A higher priority wins when candidates are otherwise equal. */
  priority?: number
}

/** State of the workspace that the choice of a target depends on. */
export interface RoutingEnvironment {
  activeTabId?: string | null
  focusedPaneId?: string | null
  envOf?: (tabId: string, paneId: string) => EnvLocation | null
  /** All panes, for handlers that are registered for a kind of pane. */
  layoutPanes?: () => readonly { tabId: string; node: LayoutLeaf }[]
  isPaneVisible?: (tabId: string, paneId: string) => boolean
}

export interface RouteRank {
  isFocusedPane: boolean
  isSameEnv: boolean
  isSameTab: boolean
  isVisible: boolean
}
export interface RoutingCandidate extends RouteRank, PaneAddress {
  handlerId: string
  label: string
  detail: string
  icon?: string
  routing: IntentRouting
}
export interface RoutingChoice extends RoutingCandidate {
  /** Set for a thread that is in another tab of the pane. */
  threadId?: string
}

/** Orders candidates: the focused pane, then those in the same environment, then visible ones. */
export function compareRouteCandidates(
  a: RouteRank & { priority?: number },
  b: RouteRank & { priority?: number },
): number {
  return (
    Number(b.isFocusedPane) - Number(a.isFocusedPane) ||
    Number(b.isSameEnv) - Number(a.isSameEnv) ||
    Number(b.isVisible) - Number(a.isVisible) ||
    Number(b.isSameTab) - Number(a.isSameTab) ||
    (b.priority ?? 0) - (a.priority ?? 0)
  )
}
export function rankRoute(
  { tabId, paneId }: PaneAddress,
  env: EnvLocation | null | undefined,
  wantedEnv: EnvLocation | null,
  environment: RoutingEnvironment,
  isVisibleWithoutKnowing = true,
): RouteRank {
  return {
    isFocusedPane: environment.focusedPaneId === paneId,
    isSameEnv: isSameEnvLocation(env ?? environment.envOf?.(tabId, paneId) ?? null, wantedEnv),
    isSameTab: environment.activeTabId === tabId,
    isVisible: environment.isPaneVisible?.(tabId, paneId) ?? isVisibleWithoutKnowing,
  }
}

/** The environment that an intent belongs to. Panes in the same one are preferred. */
export function intentEnvironment(intent: OpenIntent, { envOf }: RoutingEnvironment): EnvLocation | null {
  if (intent.kind === 'openFile' && intent.location) return intent.location
  const source = intent.kind === 'context' ? intent.contexts[0]?.origin : intent.source
  if (!source) return null
  return (intent.kind !== 'context' && intent.source?.env) || envOf?.(source.tabId, source.paneId) || null
}

export type DefaultTarget<C> =
  | { kind: 'none' }
  | { kind: 'target'; target: C }
  | { kind: 'ambiguous'; candidates: C[] }

/**
 * Chooses a target without asking. Only panes of the current tab qualify. Of several, the most recently used one wins, so that
 * the shortcut never asks: it would be confusing if it did so only sometimes.
 */
export function pickDefaultSink<C extends PaneAddress & RouteRank & { routing: IntentRouting }>(
  ranked: readonly C[],
  usedPanes: readonly string[],
): DefaultTarget<C> {
  const candidates = ranked.filter(({ routing }) => routing !== 'explicit')
  if (!candidates.length) return { kind: 'none' }
  const sameTab = candidates.filter(({ isSameTab }) => isSameTab)
  const visible = sameTab.filter(({ isVisible }) => isVisible)
  const group = visible.length ? visible : sameTab
  const last = usedPanes.find(id => group.some(({ paneId }) => paneId === id))
  const target =
    candidates.find(({ isFocusedPane }) => isFocusedPane) ??
    group.find(({ paneId }) => paneId === last) ??
    group.find(({ isSameEnv }) => isSameEnv) ??
    group[0]
  return target ? { kind: 'target', target } : { kind: 'ambiguous', candidates }
}
