import type { PaneContext } from '@shared/ai/prompt-records.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { type EnvLocation, isSameEnvLocation } from './pane-environments.ts'
import type { OverlayType, PaneAddress } from '../state.ts'

/** A path that something on screen names, with its place in the file if it says one. */
export interface FileLinkTarget {
  kind: 'file'
  text: string
  path: string
  line: number | null
  column: number | null
}
/** The pane in which it began, and where that works. */
export type IntentSource = PaneAddress & { env: EnvLocation | null }
/** Something that one pane hands to another without knowing it. */
export type OpenIntent =
  | { kind: 'openFile'; link: FileLinkTarget; source: IntentSource | null; location: EnvLocation | null }
  | { kind: 'openTask'; projectId: string; taskId: string; source: IntentSource | null }
  | { kind: 'context'; contexts: PaneContext[]; promptText?: string }

/** A pane that can show a task over itself, or "pane" for a new tab. */
export type OpenTaskTarget = { host: { paneId: string }; overlayType: OverlayType } | 'pane'

/** "explicit" is offered, but only taken when a person chooses it. */
export type IntentRouting = 'default' | 'explicit'
/** What a pane, or any pane of a kind, can take. */
export interface RouteOptions {
  icon?: string
  routing?: IntentRouting
  /** The higher one comes first where nothing else tells. */
  priority?: number
}

/** The workspace as it is while a target is looked for. */
export interface RoutingEnvironment {
  activeTabId?: string | null
  focusedPaneId?: string | null
  envOf?: (tabId: string, paneId: string) => EnvLocation | null
  /** The panes that a handler declared for their kind may stand for. */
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
  /** One that the pane keeps behind another. */
  threadId?: string
}

/** The pane that the person is in, then those that work at the same place, then those on screen. */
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

/** Where what is handed over belongs: a pane that works there is the better target. */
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
 * Where something goes when nobody was asked: only to a pane of the tab that the person looks at. Of several it is the one
 * that they used last: a key that asks only at times is a surprise both times.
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
