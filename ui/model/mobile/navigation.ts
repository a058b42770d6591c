import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

export const MOBILE_PRIMARY_TABS = ['orvo', 'agents', 'tasks', 'more'] as const
export type MobilePrimaryTab = (typeof MOBILE_PRIMARY_TABS)[number]
export const MOBILE_MORE_PAGES = [
  'scripts',
  'git',
  'pullRequests',
  'automations',
  'library',
  'envs',
  'settings',
] as const
export type MobileMorePage = (typeof MOBILE_MORE_PAGES)[number]
/** A stack of pages on the phone. Each tab has its own, and so has each page under More. */
export type MobileStackKey = MobilePrimaryTab | MobileMorePage

const UNSUPPORTED_REASONS = ['terminal', 'dashboard', 'customScript', 'shell'] as const
/** A full-screen page above a tab. */
export type MobileSubPageEntry =
  | { kind: 'pane'; tabId: string; paneId: string; label: string }
  | { kind: 'script'; tabId: string; paneId: string; scriptId: string; label: string }
  | { kind: 'customScript'; tabId: string; paneId: string; label: string }
  | { kind: 'dashboard'; dashboardId: string; tabId: string; label: string }
  | { kind: 'unsupported'; label: string; reason: (typeof UNSUPPORTED_REASONS)[number] }
export type MobileSubPageStacks = Partial<Record<MobileStackKey, MobileSubPageEntry[]>>

export interface MobileNavigationState {
  activeTab: MobilePrimaryTab
  /** The page open under More; null shows the list of pages. */
  morePanel: MobileMorePage | null
  subPageByTab: MobileSubPageStacks
}
export const defaultMobileNavigation = (): MobileNavigationState => ({
  activeTab: 'orvo',
  morePanel: null,
  subPageByTab: {},
})

const isPrimaryTab = (value: unknown): value is MobilePrimaryTab =>
  MOBILE_PRIMARY_TABS.includes(value as MobilePrimaryTab)
const isMorePage = (value: unknown): value is MobileMorePage =>
  MOBILE_MORE_PAGES.includes(value as MobileMorePage)

/** Finds the pane of a full-screen page; null if the pane is closed. */
export function findMobileSubPagePane(
  tabs: readonly WorkspaceTab[],
  entry: { tabId: string; paneId: string },
): { tab: WorkspaceTab; pane: LayoutLeaf } | null {
  const tab = tabs.find(({ id }) => id === entry.tabId)
  const pane = tab?.root ? findLeaf(tab.root, entry.paneId) : null
  return tab && pane ? { tab, pane } : null
}
function isOpen(tabs: readonly WorkspaceTab[], entry: MobileSubPageEntry): boolean {
  if (entry.kind === 'unsupported') return true
  if (entry.kind === 'dashboard')
    return tabs.some(
      ({ dashboardId, id, kind }) =>
        id === entry.tabId && kind === 'dashboard' && dashboardId === entry.dashboardId,
    )
  const binding = findMobileSubPagePane(tabs, entry)?.pane.binding
  if (entry.kind === 'script') return binding?.kind === 'script' && binding.scriptId === entry.scriptId
  if (entry.kind === 'customScript') return binding?.kind === 'customScript'
  return binding !== undefined
}
/** Drops the first closed entry and everything above it. */
export function resolveMobileSubPageStack(
  tabs: readonly WorkspaceTab[],
  stack: readonly MobileSubPageEntry[],
): MobileSubPageEntry[] {
  const gone = stack.findIndex(entry => !isOpen(tabs, entry))
  return stack.slice(0, gone < 0 ? stack.length : gone)
}

const FIELDS: Readonly<Record<MobileSubPageEntry['kind'], readonly string[]>> = {
  pane: ['tabId', 'paneId', 'label'],
  script: ['tabId', 'paneId', 'scriptId', 'label'],
  customScript: ['tabId', 'paneId', 'label'],
  dashboard: ['dashboardId', 'tabId', 'label'],
  unsupported: ['label', 'reason'],
}
function readEntry(value: unknown): MobileSubPageEntry | null {
  if (!isPlainRecord(value) || typeof value.kind !== 'string' || !Object.hasOwn(FIELDS, value.kind))
    return null
  const fields = FIELDS[value.kind as MobileSubPageEntry['kind']]
  if (!fields.every(field => typeof value[field] === 'string')) return null
  if (value.kind === 'unsupported' && !UNSUPPORTED_REASONS.includes(value.reason as 'shell')) return null
  const known = Object.fromEntries(fields.map(field => [field, value[field]]))
  return { kind: value.kind, ...known } as MobileSubPageEntry
}
function readStack(value: unknown): MobileSubPageEntry[] {
  const entries = (Array.isArray(value) ? value : [value]).map(readEntry)
  const bad = entries.indexOf(null)
  return entries.slice(0, bad < 0 ? entries.length : bad) as MobileSubPageEntry[]
}

/** Reads the formats of earlier versions, too. Null if the stored text is unusable. */
export function readMobileNavigation(
  stored: string | null,
  tabs: readonly WorkspaceTab[],
): MobileNavigationState | null {
  let raw: unknown
  try {
    raw = JSON.parse(stored ?? '')
  } catch {
    return null
  }
  if (!isPlainRecord(raw)) return null
  const { activeTab, morePanel, subPageByTab } = raw
  const namedPage = isMorePage(activeTab) ? activeTab : null
  const tab = activeTab === 'ai' ? 'orvo' : namedPage ? 'more' : isPrimaryTab(activeTab) ? activeTab : null
  const page = isMorePage(morePanel) ? morePanel : namedPage
  const stacks: MobileSubPageStacks = {}
  for (const [key, value] of Object.entries(isPlainRecord(subPageByTab) ? subPageByTab : {})) {
    const name = key === 'ai' ? 'orvo' : key
    const stack = resolveMobileSubPageStack(tabs, readStack(value))
    if (stack.length && (isPrimaryTab(name) || isMorePage(name))) stacks[name] = stack
  }
  return {
    activeTab: tab ?? defaultMobileNavigation().activeTab,
    morePanel: tab === null || tab === 'more' ? page : null,
    subPageByTab: stacks,
  }
}

const HISTORY_KEY = '__velmoraMobileNavigation'
/** The depth of the page stack at an entry of the browser's history. */
export function mobileHistoryDepth(state: unknown): number {
  const own = isPlainRecord(state) ? state[HISTORY_KEY] : null
  const depth = isPlainRecord(own) ? own.depth : null
  return Number.isInteger(depth) && Number(depth) > 0 ? Number(depth) : 0
}
export const withMobileHistoryDepth = (state: unknown, depth: number): object => ({
  ...(isPlainRecord(state) && state),
  [HISTORY_KEY]: { depth },
})
