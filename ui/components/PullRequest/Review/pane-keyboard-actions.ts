/*
 * Builds the handle through which keyboard shortcuts reach a pull request pane. Each verb goes to
 * the visible tab, to the conversation or to the groups of the semantic changes, and gives false
 * if its target is missing. The tabs' shortcuts are looked up at each call, so a tab can appear or
 * disappear without the handle being rebuilt.
 */
import { nextTick } from 'vue'
import {
  type PullRequestDiffVerbs,
  pullRequestDiffShortcutActions,
  type PullRequestPaneHandle,
  type PullRequestPaneVerbs,
  type PullRequestReviewVerbs,
  pullRequestReviewShortcutActions,
} from '@/commands/shortcuts/pull-request-handles.ts'
import { offeredPullRequestTabs, type PullRequestPaneTab } from '@/model/pull-requests/pane-view-state.ts'

type Verbs<Verb extends keyof PullRequestPaneVerbs> = Partial<Pick<PullRequestPaneVerbs, Verb>>
type TabVerb =
  | 'refresh'
  | 'comment'
  | 'addToAiPrompt'
  | 'reviewWithAi'
  | 'addressReviewComments'
  | 'openOnForge'
type ConversationVerb = 'merge' | 'checkOut' | 'checkOutInNewEnvironment' | 'edit' | 'copyLink'
type GroupVerb = 'nextGroup' | 'previousGroup' | 'openGroupList'

/**
 * The general verbs are optional, but a diff tab must supply all verbs of its diff.
 */
export interface DiffTabShortcuts extends Verbs<TabVerb> {
  diff: PullRequestDiffVerbs & PullRequestReviewVerbs
}
export interface PullRequestTabShortcuts {
  conversation?: Verbs<TabVerb | ConversationVerb> | null
  changes?: DiffTabShortcuts | null
  semanticChanges?: (DiffTabShortcuts & { groups?: Verbs<GroupVerb> }) | null
}

export function createPullRequestPaneKeyboardActions(source: {
  activeTab: () => PullRequestPaneTab | null
  setTab: (tab: PullRequestPaneTab) => void
  shortcuts: () => PullRequestTabShortcuts
}): PullRequestPaneHandle {
  const { activeTab, setTab, shortcuts } = source
  function diffTabName(): 'changes' | 'semanticChanges' | null {
    const tab = activeTab()
    return tab === 'changes' || tab === 'semanticChanges' ? tab : null
  }
  // Null on the comments tab, and also while a visible diff tab hasn't supplied its shortcuts.
  function diffTab(): DiffTabShortcuts | null {
    const name = diffTabName()
    return (name && shortcuts()[name]) ?? null
  }
  // On the comments tab the verb goes to the conversation, otherwise to the visible diff. Without
  // an active tab, diffTab returns null and the result is false.
  const onTab = (verb: TabVerb) => () =>
    (activeTab() === 'comments' ? shortcuts().conversation : diffTab())?.[verb]?.() ?? false
  // Calls an action of the conversation, which exists even while another tab is shown.
  const onConversation = (verb: ConversationVerb) => () => shortcuts().conversation?.[verb]?.() ?? false
  // Groups react only while their own tab is visible, even if their shortcuts are still available.
  const onGroups = (verb: GroupVerb) => () =>
    (activeTab() === 'semanticChanges' && shortcuts().semanticChanges?.groups?.[verb]?.()) || false
  /** Comments on the selected lines. Without a selection, goes to the comment field of the conversation. */
  function comment(): boolean {
    if (onTab('comment')()) return true
    if (!diffTabName()) return false
    setTab('comments')
    // Looked up after the next render, as the conversation may not have supplied its shortcuts
    // before. The true below therefore doesn't prove that a field got the focus.
    void nextTick(() => shortcuts().conversation?.comment?.())
    return true
  }
  const stepTab = (step: 1 | -1) => () => {
    const tab = activeTab()
    if (!tab) return false
    const { length } = offeredPullRequestTabs
    // Steps around the ends. Adding the length avoids a negative index: with three tabs, a step
    // back from index 0 gives (0 - 1 + 3) % 3 = 2.
    setTab(offeredPullRequestTabs[(offeredPullRequestTabs.indexOf(tab) + step + length) % length]!)
    return true
  }
  // Merging both tables lists a verb once even if it is in both. Each function finds the diff tab
  // when it is called, so it acts on the one shown then.
  const diffVerbs = Object.keys({
    ...pullRequestDiffShortcutActions,
    ...pullRequestReviewShortcutActions,
  }).map(verb => [verb, () => diffTab()?.diff[verb as keyof DiffTabShortcuts['diff']]() ?? false])

  // The diff verbs are spread first, so an entry below would replace one of the same name.
  return {
    ...(Object.fromEntries(diffVerbs) as DiffTabShortcuts['diff']),
    // The layout of the diff can be changed while its lines are still loading.
    showsDiff: () => diffTabName() !== null,
    nextTab: stepTab(1),
    previousTab: stepTab(-1),
    refresh: onTab('refresh'),
    comment,
    addToAiPrompt: onTab('addToAiPrompt'),
    reviewWithAi: onTab('reviewWithAi'),
    addressReviewComments: onTab('addressReviewComments'),
    openOnForge: onTab('openOnForge'),
    merge: onConversation('merge'),
    checkOut: onConversation('checkOut'),
    checkOutInNewEnvironment: onConversation('checkOutInNewEnvironment'),
    edit: onConversation('edit'),
    copyLink: onConversation('copyLink'),
    nextGroup: onGroups('nextGroup'),
    previousGroup: onGroups('previousGroup'),
    openGroupList: onGroups('openGroupList'),
  }
}
