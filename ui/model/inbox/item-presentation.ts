/*
 * Decides how an item of each kind looks and what its action is called. Icon and fallback title
 * come from `INBOX_KINDS`, the tone from the table of looks, and the tone then selects the classes
 * of the tile. `inboxItemPresentation` joins these lookups without any state, so a kind must have
 * a row in both tables.
 */
import type { InboxItem } from './inbox-item.ts'
import { INBOX_KINDS, type InboxItemKind } from './item-kinds.ts'

export type InboxTone = 'warning' | 'info' | 'error' | 'success' | 'neutral'

interface Looks {
  tone: InboxTone
  action: string
  pullRequestTab?: 'changes' | 'comments'
  reveal?: 'attention' | 'lastTurn' | 'firstUnviewedFile' | 'mergeBox'
}
/**
 * The record type demands a row for each kind, so a forgotten one is a compile error rather than a
 * failed lookup at run time.
 */
export const INBOX_KIND_LOOKS: Readonly<Record<InboxItemKind, Looks>> = {
  diskSpaceLow: { tone: 'warning', action: 'Open Disk space' },
  diskSpaceSweep: { tone: 'success', action: 'View cleanup' },
  diskSpaceFailure: { tone: 'error', action: 'View cleanup' },
  extension: { tone: 'neutral', action: 'Open extension' },
  usageLimit: { tone: 'error', action: 'Show usage limits' },
  aiPermission: { tone: 'warning', action: 'Review request', reveal: 'attention' },
  aiQuestion: { tone: 'warning', action: 'Show question', reveal: 'attention' },
  aiPlan: { tone: 'warning', action: 'Review plan', reveal: 'attention' },
  aiNextStep: { tone: 'warning', action: 'Show next step', reveal: 'attention' },
  aiCompletion: { tone: 'neutral', action: 'Review changes', reveal: 'lastTurn' },
  aiNotification: { tone: 'info', action: 'Open thread' },
  prReviewRequested: {
    tone: 'info',
    action: 'Review changes',
    pullRequestTab: 'changes',
    reveal: 'firstUnviewedFile',
  },
  prChecksFailing: {
    tone: 'error',
    action: 'Show checks',
    pullRequestTab: 'comments',
    reveal: 'mergeBox',
  },
  prApproved: { tone: 'success', action: 'Show comments', pullRequestTab: 'comments', reveal: 'mergeBox' },
  prChangesRequested: { tone: 'warning', action: 'Show comments', pullRequestTab: 'comments' },
  prMerged: { tone: 'success', action: 'Show comments', pullRequestTab: 'comments' },
  scriptFailed: { tone: 'error', action: 'Show output' },
  automation: { tone: 'info', action: 'Show run' },
}

/**
 * The class names are spelled out because tools that collect utility classes from source text,
 * such as Tailwind, can't find names that are assembled from a tone.
 */
const TILES: Readonly<Record<InboxTone, string>> = {
  warning: 'bg-warning/10 text-warning-strong',
  info: 'bg-info/10 text-info-strong',
  error: 'bg-error/10 text-error-strong',
  success: 'bg-success/10 text-success-strong',
  neutral: 'bg-elevated text-muted',
}
export interface InboxPresentation {
  icon: string
  tileClass: string
  title: string
}
export function inboxItemPresentation({ kind, title }: Pick<InboxItem, 'kind' | 'title'>): InboxPresentation {
  const { caption, icon } = INBOX_KINDS[kind]
  // Turns the icon's name into a class: 'lucide:hard-drive' becomes 'i-lucide-hard-drive'. A
  // string pattern replaces only the first colon, which is enough for names with one prefix. The
  // title uses `||`, so an empty title also gives way to the caption.
  return {
    icon: `i-${icon.replace(':', '-')}`,
    tileClass: TILES[INBOX_KIND_LOOKS[kind].tone],
    title: title || caption,
  }
}
