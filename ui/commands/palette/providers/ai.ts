import { isSessionBusy } from '@shared/ai/session-status.ts'
import { type AiSessionHistoryEntry, threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { AiHistoryProjectGroup } from '@/model/explorer/ai-tree.ts'
import { threadDisplayTitle } from '@/model/ai/threads/thread-entries.ts'
import { askAppAiAboutSettings } from '@/store/assistant/ask-app-ai.ts'
import { canUseAppAiAssistant } from '@/store/assistant/assistant-access.ts'
import { useContextProviders } from '@/store/workspace/routing/context-providers.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { CommandPaletteGroup, CommandPaletteItem, PaletteSource } from '../palette-item.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { dispatchShortcutAction } from '../../shortcuts/dispatcher.ts'

/** Caches an item for each thread of the history. When a thread changes, its entry is replaced, and gets a new item. */
const threadItems = new WeakMap<AiSessionHistoryEntry, CommandPaletteItem>()

export function buildAiItems({ kbds, store }: PaletteSource): CommandPaletteItem[] {
  const projects = orderedProjects(store)
  const buildAiPaletteItem = (
    key: string,
    label: string,
    icon: string,
    {
      context = `ai ${label}`,
      detail,
      names = [],
      onlyFor,
      projectId,
      ...shown
    }: Partial<CommandPaletteItem> & {
      context?: string
      /** Additional text by which the thread is found, such as its first prompt. */
      detail?: string
      names?: string[]
      onlyFor?: string
      projectId?: string
    },
  ): CommandPaletteItem => ({
    ...shown,
    id: `ai:${key}`,
    kind: 'ai',
    label,
    icon: `i-lucide-${icon}`,
    search: { onlyFor, projectId, fields: { label: [label, ...names], context, detail } },
  })

  const { project: active } = store.resolveWorkspaceOpenContext(store.activeTab.value)
  const canStart = !!active && !store.isProjectFolderMissing(active.id)
  const starts = [
    buildAiPaletteItem('new-in-active-tab', 'New AI session', 'sparkles', {
      description: 'Add an AI agent pane to the current workspace',
      // The application calls this a thread, although the label doesn't. With these names, the item comes before the assistant's
      // commands.
      names: ['Thread', 'Agent'],
      context: 'ai New AI session chat',
      kbds: kbds('newAiPaneInActiveTab'),
      paneOpen: true,
      onSelect: store.newAiPaneInActiveTab,
    }),
    buildAiPaletteItem('new-in-dedicated-tab', 'New AI session in new workspace', 'sparkles', {
      description: 'Open an AI agent in its own workspace',
      kbds: kbds('newAiPaneInDedicatedTab'),
      paneOpen: true,
      onSelect: store.newAiPaneInDedicatedTab,
    }),
    buildAiPaletteItem('new-in-worktree', 'New AI session in new worktree', 'split', {
      description: 'Let an AI agent work on a branch and in a folder of its own',
      paneOpen: true,
      onSelect: store.newAiWorktreePaneInActiveTab,
    }),
  ]
  const history = buildAiPaletteItem('open-history', 'Open AI sessions history', 'history', {
    description: 'Switch the project explorer to the AI panel',
    kbds: kbds('focusExplorerAiTree'),
    onSelect: () => dispatchShortcutAction('focusExplorerAiTree'),
  })
  const paneThread = store.getPaneBinding(store.activePaneId.value ?? '')
  const sessionKey = paneThread?.kind === 'ai' ? `ai:${paneThread.threadId}` : ''
  const session = store.state.aiSessions[sessionKey]
  const stop =
    session && isSessionBusy(session)
      ? [
          buildAiPaletteItem('stop', 'Stop AI generation', 'square', {
            kbds: kbds('stopAiGeneration'),
            onSelect: () => store.stopAiSession(sessionKey),
          }),
        ]
      : []
  const { threadId: railThread, view } = store.state.aiRail
  const rail = [
    buildAiPaletteItem('rail-new', 'New thread in Orvo AI pane', 'messages-square', {
      context: 'ai assistant',
      kbds: kbds('aiRailNewThread'),
      onSelect: () => store.startRailThread(),
    }),
    buildAiPaletteItem('rail-list', 'Show Orvo AI threads', 'messages-square', {
      context: 'ai assistant',
      kbds: kbds('aiRailThreadList'),
      onSelect: () => store.showRailList(),
    }),
    ...(view === 'thread' && railThread && store.getAiThreadSummary(railThread)
      ? [
          buildAiPaletteItem('rail-open-in-pane', 'Open Orvo AI thread in workspace pane', 'panel-right', {
            kbds: kbds('aiRailOpenInPane'),
            onSelect: () => store.openRailThreadInPane(railThread),
          }),
        ]
      : []),
  ]
  function selectionItems(): CommandPaletteItem[] {
    const source = useContextProviders().getActive(store.activePaneId.value ?? '')
    if (!source?.selection.value) return []
    const routing = useContextRouting()
    const context = 'selection context share snippet quote transcript diff terminal pill'
    return [
      buildAiPaletteItem('send-selection', 'Send selection to AI prompt', 'text-select', {
        description: source.selection.value.label,
        kbds: kbds('sendSelectionToAiPrompt'),
        context,
        onSelect: () => routing.captureAndRoute(source.paneId),
      }),
      buildAiPaletteItem('send-selection-to', 'Send selection to…', 'text-select', {
        description: 'Choose which pane receives the selection',
        kbds: kbds('openSelectionSinkPicker'),
        context,
        onSelect() {
          const captured = source.capture()
          if (captured) routing.openSinkPicker(captured)
        },
      }),
    ]
  }
  const groups = store.listAiThreadGroups(projects, true)
  function threadItem(
    entry: AiSessionHistoryEntry,
    shown: Partial<CommandPaletteItem> & { onlyFor?: string },
    projectId?: string,
  ) {
    const title = threadDisplayTitle(entry)
    return buildAiPaletteItem(`rail-thread:${entry.id}`, title, 'messages-square', {
      ...shown,
      context: ['ai thread', title, entry.label].join(' '),
      detail: entry.firstPrompt ?? undefined,
      projectId,
    })
  }
  const threadItemsOf = (
    groups: readonly AiHistoryProjectGroup[],
    shownOf: (entry: AiSessionHistoryEntry) => Partial<CommandPaletteItem> & { onlyFor?: string },
  ) =>
    groups.flatMap(({ entries, project }) =>
      entries.map(entry => {
        const known = threadItems.get(entry)
        if (known && known.search?.projectId === project?.id) return known
        const item = threadItem(entry, shownOf(entry), project?.id)
        threadItems.set(entry, item)
        return item
      }),
    )
  const threads = threadItemsOf(groups, entry => ({
    description: 'Open thread in workspace pane',
    onSelect: () => store.openAiThreadFromHistory(entry),
  }))
  const archivedThreads = threadItemsOf(store.getArchivedAiSessionHistoryGroupedByProject(), entry => ({
    description: 'Archived: bring it back and open it',
    onlyFor: 'archived',
    async onSelect() {
      await store.setAiSessionArchived(entry.id, false)
      await store.openAiThreadFromHistory(entry)
    },
  }))
  const assistantThreads = store.aiThreadSummaryList.value
    .filter(({ archived, purpose }) => purpose === 'orvo' && !archived)
    .map(summary => {
      const onSelect = () => store.openRailThread(summary.threadId)
      const entry = threadSummaryToHistoryEntry(summary)
      return threadItem(entry, { description: 'Open thread in Orvo AI pane', onSelect })
    })
  const archives = groups.flatMap(({ entries: { length: count }, project }) =>
    project && count
      ? buildAiPaletteItem(`archive-all:${project.id}`, 'Archive all AI threads', 'archive', {
          description: `Archive ${count} active AI ${count === 1 ? 'thread' : 'threads'} in ${project.name}`,
          suffix: project.name,
          context: `archive all ai threads ${project.name}`,
          onlyFor: 'all',
          projectId: project.id,
          onSelect: () => store.archiveAllAiSessionsForProject(project.id),
        })
      : [],
  )
  return [
    ...stop,
    ...(canStart ? starts : []),
    history,
    ...(canUseAppAiAssistant(store.state.settings) ? rail : []),
    ...threads,
    ...assistantThreads,
    ...selectionItems(),
    ...archives,
    ...archivedThreads,
  ]
}

/** Returns an item that sends the typed text to the assistant, because it may be a question. */
export function buildAskAppAiFallback(
  store: Velmora,
  term: string,
  found: readonly CommandPaletteItem[],
): CommandPaletteGroup | null {
  const text = term.trim()
  const isUseful = text && !found.some(({ kind }) => kind === 'setting')
  if (!isUseful || !canUseAppAiAssistant(store.state.settings)) return null
  const item: CommandPaletteItem = {
    id: 'settings:ask-app-ai',
    kind: 'ai',
    label: `Ask Orvo: “${text}”`,
    icon: 'i-lucide-sparkles',
    isLastResort: true,
    onSelect: () => askAppAiAboutSettings(text, null),
  }
  return { id: 'settings:ask', label: 'Settings', items: [item] }
}
