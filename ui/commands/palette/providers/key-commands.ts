import { watch } from 'vue'
import { canHoldFocus } from '@/platform/editor-focus.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { getShortcutCommandLabel } from '@/settings/shortcuts/command-labels.ts'
import {
  shortcutCommands,
  type ShortcutCommandId,
  type ShortcutGroup,
} from '@/settings/shortcuts/shortcut-commands.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { CommandOffer } from '../../shortcuts/command-offer.ts'
import { askForOffer, dispatchShortcutAction } from '../../shortcuts/dispatcher.ts'
import { resolveGitPaneRepository } from '../../shortcuts/git-target.ts'
import { createShortcutTarget } from '../../shortcuts/shortcut-target.ts'
import { buildSystemPaletteItem, type CommandPaletteItem, type PaletteSource } from '../palette-item.ts'
import { palette } from '../palette-store.ts'

const GROUP_ICONS: Readonly<Record<ShortcutGroup, string>> = {
  global: 'keyboard',
  app: 'app-window',
  execution: 'square-terminal',
  navigation: 'panels-top-left',
  ai: 'sparkles',
  git: 'git-branch',
  automation: 'workflow',
}
/** A command's icon in the palette, and additional words by which it is found. */
interface Look {
  icon?: string
  keywords?: string | readonly string[]
  /**
   * Words of which the person must type one to find the command. For commands that can't be undone or that act on several things.
   */
  onlyFor?: string
}
const LOOKS: Readonly<Record<string, Look>> = {
  clearAiConversation: { icon: 'eraser', keywords: 'thread chat history forget', onlyFor: 'clear forget' },
  copyLastAiResponse: { icon: 'copy', keywords: 'answer message clipboard' },
  closeAiThreadTab: { icon: 'x', onlyFor: 'close' },
  discardGitChange: { icon: 'undo-2', keywords: 'git revert restore', onlyFor: 'discard revert restore' },
  markAiThreadRead: { icon: 'check', keywords: 'seen unread' },
  openAutomationAddNodePalette: { icon: 'circle-plus', keywords: 'add block step' },
  renameAiThread: { icon: 'pencil', keywords: 'name title pane' },
  renameCurrentPane: { icon: 'pencil', keywords: 'name title' },
  retryAiTurn: { icon: 'rotate-cw', keywords: 'again resend failed' },
  revealActiveInExplorer: { icon: 'locate', keywords: 'show find' },
  revertAiLastTurnFiles: { icon: 'undo-2', keywords: 'revert edits', onlyFor: 'undo revert' },
  toggleGitChangeStaged: { icon: 'list-plus', keywords: 'git stage unstage add index file' },
  stopSelectedAiSubagent: { icon: 'square', onlyFor: 'stop' },
}

interface Anywhere extends Look {
  /** Whether the command is unavailable. Only needed if its shortcut handler doesn't report that. */
  disabled?: boolean
  /** Explains what has to be done before the command is available. */
  first?: string
}
/**
 * Lists the commands that are always shown, and disabled if there is nothing to act on. Other commands are shown while their
 * shortcut would do something.
 */
function listAnywhere(store: Velmora): Record<string, Anywhere> {
  const target = createShortcutTarget(store)
  const hasNoPane = !target.getWorkspacePane()
  /** The palette already has items for a merge or rebase in the project's own folder. Only those for worktrees are added here. */
  const { projectId = '', worktreePath } = resolveGitPaneRepository(store, target) ?? {}
  const worktree = worktreePath ? store.getGitLinkedWorktreeSnapshot(projectId, worktreePath) : null
  const ofOperation: Record<string, Anywhere> = {
    continueGitOperation: { icon: 'play', keywords: 'merge rebase cherry pick resume' },
    abortGitOperation: {
      icon: 'x',
      keywords: 'merge rebase cherry pick cancel',
      onlyFor: 'abort cancel',
    },
  }
  const cannot = (action: 'run' | 'restart' | 'stop') => !target.withPaneScriptAction(action, () => true)
  return {
    focusAiPrompt: { icon: 'text-cursor-input', keywords: 'go to agent thread message write' },
    newTerminalInActiveTab: {
      icon: 'square-terminal',
      keywords: ['shell pane in active tab', 'open a terminal'],
    },
    splitPaneRight: {
      icon: 'square-split-horizontal',
      keywords: 'split horizontally beside',
      disabled: hasNoPane,
    },
    splitPaneDown: { icon: 'square-split-vertical', keywords: 'split vertically below', disabled: hasNoPane },
    togglePaneFullscreen: { icon: 'maximize', keywords: 'zoom maximize fill window', disabled: hasNoPane },
    movePaneToNewWorkspace: {
      icon: 'square-arrow-out-up-right',
      keywords: 'move pane own tab',
      disabled: hasNoPane,
    },
    closeCurrentPane: { icon: 'x', keywords: 'remove', disabled: !target.getVisiblePane() },
    openTerminalSearch: { icon: 'search', keywords: 'find text output diff' },
    clearTerminal: { icon: 'eraser', keywords: 'forget output', onlyFor: 'clear forget' },
    runCurrentPane: { icon: 'play', keywords: 'start script', disabled: cannot('run') },
    restartCurrentPane: { icon: 'rotate-cw', keywords: 'run again script', disabled: cannot('restart') },
    stopCurrentPane: { icon: 'square', keywords: 'end kill script', disabled: cannot('stop') },
    reopenClosedWorkspace: { icon: 'undo-2', keywords: 'restore closed tab' },
    renameWorkspaceTab: { icon: 'pencil', keywords: 'name title' },
    duplicateWorkspaceTab: {
      icon: 'copy',
      keywords: 'copy clone',
      disabled: !store.activeTab.value?.root,
    },
    closeOtherWorkspaceTabs: {
      icon: 'x',
      keywords: 'all tabs remove',
      onlyFor: 'others all',
      disabled: store.visibleTabs.value.length < 2,
    },
    stageAllGitChanges: { icon: 'list-plus', keywords: 'git stage add index', onlyFor: 'stage' },
    unstageAllGitChanges: { icon: 'list-minus', keywords: 'git unstage index', onlyFor: 'unstage' },
    discardAllGitChanges: {
      icon: 'trash-2',
      keywords: 'git revert restore',
      onlyFor: 'discard revert restore',
    },
    ...(worktree?.summary.operation ? ofOperation : {}),
    advanceTask: {
      icon: 'square-kanban',
      keywords: 'plan implement review approve',
      first: 'Open a task first',
    },
    zoomInInterface: { icon: 'zoom-in', keywords: 'larger bigger text font size' },
    zoomOutInterface: { icon: 'zoom-out', keywords: 'smaller text font size' },
    resetInterfaceZoom: { icon: 'search', keywords: 'normal text font size' },
    toggleWindowFullscreen: { icon: 'maximize-2', keywords: 'full screen window' },
    reloadWindow: { icon: 'refresh-cw', keywords: 'restart refresh page' },
    quitApp: { icon: 'log-out', keywords: 'exit close end application' },
  }
}

type Offers = ReadonlyMap<string, CommandOffer | null>
const askAll = (): Offers =>
  new Map(
    shortcutCommands.flatMap(({ id, onlyByKey }) => {
      const offer = onlyByKey ? undefined : askForOffer(id)
      return offer === undefined ? [] : [[id, offer] as const]
    }),
  )
/** Focused element when the palette was opened, and the commands that were available there. */
let left: { place: Element | null; offers: Offers } | null = null
watch(
  () => palette.key,
  () => {
    if (!palette.open) left = { place: document.activeElement, offers: askAll() }
  },
  { flush: 'sync' },
)

const PLACES = '[data-pane-id], [data-ai-thread-surface]'
/** Returns the focus to where it was before the palette was opened, and runs the command there, as its shortcut would. */
function runWhere(
  place: Element | null | undefined,
  id: ShortcutCommandId,
  label: string,
  named?: string,
): boolean {
  if (place instanceof HTMLElement && place.closest(PLACES) && canHoldFocus(place))
    place.focus({ preventScroll: true })
  // The row that was selected may be gone. The command must not act on the next row instead.
  const isSame = !named || askForOffer(id)?.label === named
  const isDone = isSame && dispatchShortcutAction(id)
  if (!isDone) useToastQueue().add({ title: `Nothing to do for “${label}” now` })
  return isDone
}

/**
 * Builds items for all commands with shortcuts that were available where the palette was opened, and for those that are always
 * shown.
 */
export function buildKeyCommandItems({ kbds, store }: PaletteSource): CommandPaletteItem[] {
  const { offers, place } = (palette.open && left) || { offers: askAll(), place: null }
  const anywhere = listAnywhere(store)
  return shortcutCommands.flatMap(command => {
    const { group, id } = command
    const offer = offers.get(id)
    const known = anywhere[id]
    if (!known && !offer) return []
    const { disabled = false, icon = GROUP_ICONS[group], keywords = '', onlyFor } = known ?? LOOKS[id] ?? {}
    const label = offer?.label ?? getShortcutCommandLabel(command)
    const item = buildSystemPaletteItem({
      id: `command:${id}`,
      label,
      description: offer ? offer.obstacle : known?.first,
      icon,
      keywords,
      onlyFor,
      disabled: disabled || offer === null || offer?.obstacle !== undefined,
      kbds: kbds(id),
      onSelect: () => (offer ? runWhere(place, id, label, offer.label) : dispatchShortcutAction(id)),
    })
    // If the palette was opened from a thread, the thread's commands come before those of the active pane.
    const isOfThread = group === 'ai' && !!place?.closest('[data-ai-thread-surface]')
    if (offer) item.search!.isInHand = offer.label !== undefined || isOfThread
    return [item]
  })
}
