import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'

const TABS = ['comments', 'changes', 'semanticChanges'] as const
export type PullRequestPaneTab = (typeof TABS)[number]
/** The tabs of a pull request's pane, in the order in which shortcuts cycle through them. */
export const offeredPullRequestTabs: readonly PullRequestPaneTab[] = TABS

export function normalizePullRequestTab(value: unknown): PullRequestPaneTab | null {
  return TABS.find(tab => tab === value) ?? null
}
export function initialPullRequestTab(
  pane: Pick<LayoutLeaf, 'binding' | 'pullRequestTab'> | null | undefined,
): PullRequestPaneTab {
  const usual = pane?.binding?.kind === 'pullRequestDiff' ? 'changes' : 'comments'
  return normalizePullRequestTab(pane?.pullRequestTab) ?? usual
}

const DEFAULT_TREE_PERCENT = 26
const DEFAULT_CHAT_PERCENT = 34

export function percentOrDefault(value: unknown, fallback: number): number {
  return typeof value === 'number' && value >= 0 && value <= 100 ? value : fallback
}

export interface PullRequestDiffLayout {
  treeSize: number
  fileListMode: 'tree' | 'flat'
}
export function normalizeDiffLayout(value: unknown): PullRequestDiffLayout {
  const { fileListMode, treeSize } = (value ?? {}) as Record<string, unknown>
  return {
    treeSize: percentOrDefault(treeSize, DEFAULT_TREE_PERCENT),
    fileListMode: fileListMode === 'flat' ? 'flat' : 'tree',
  }
}

export interface PullRequestChatState {
  open: boolean
  size: number
}
/** Reads whether the chat is open. Panes that were saved by an older version have only `pullRequestSemanticChat`. */
export function normalizeChatState(
  pane: Pick<LayoutLeaf, 'pullRequestChat' | 'pullRequestSemanticChat'> | null | undefined,
): PullRequestChatState {
  const { open, size } = (pane?.pullRequestChat ?? pane?.pullRequestSemanticChat ?? {}) as Record<
    string,
    unknown
  >
  return { open: open === true, size: percentOrDefault(size, DEFAULT_CHAT_PERCENT) }
}

export type ConversationLayout = 'wide' | 'narrow'
const WIDE_PX = 760

/** The layout for a pane of this width. A hidden pane has a width of 0, and keeps the layout that it had. */
export function conversationLayoutForWidth(
  width: number,
  fallback: ConversationLayout = 'narrow',
): ConversationLayout {
  if (width <= 0) return fallback
  return width >= WIDE_PX ? 'wide' : 'narrow'
}
