/*
 * Offers agents, threads and project files after an "@", and a last row that creates an agent. The
 * suggestion extension supplies the query, the file search follows that query, and the rows are
 * put together again whenever the query, the store or the found files change. Picking a row
 * inserts a mention, and with Shift an agent can also get a thread of its own. The query is put in
 * lower case once, in `rows`, and the helpers rely on that.
 */
import type { MentionTarget } from '@shared/ai/prompt-records.ts'
import { threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { Editor, Range } from '@tiptap/core'
import { watch } from 'vue'
import { findMentionableAgents } from '@/model/agents/mentionable-agents.ts'
import { threadDisplayTitle } from '@/model/ai/threads/thread-entries.ts'
import {
  isAssistantThreadPurpose,
  isListableThreadLink,
  isUserThreadPurpose,
} from '@/model/ai/threads/thread-purposes.ts'
import type { ProjectFileMatch } from '@/store/app/search-project-files.ts'
import { useAgentDefinitions } from '@/store/agents/agent-definitions.ts'
import { useAgentDraftEditor } from '@/store/agents/agent-draft-editor.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { createSuggestionExtension, type SuggestionRow } from './suggestion-menu.ts'
import { useProjectFileMatches } from './useProjectFileMatches.ts'

const MAX_THREADS = 8

export interface ComposerPlace {
  cwd: string
  threadId: string
  purpose: string
}

/**
 * Only the name is put in lower case here. A query with a capital letter would never match.
 */
const beginsWith = (name: string, query: string) => name.toLowerCase().startsWith(query)
const isFileMeant = ({ basename, path }: ProjectFileMatch, query: string) =>
  beginsWith(basename, query) || beginsWith(path, query)

/**
 * A range is replaced by the mention, whereas a single position only inserts it there. `ownThread`
 * is stored in the mention itself, so it stays known after the pick.
 */
export function insertMention(
  editor: Editor,
  at: Range | number,
  target: MentionTarget,
  label: string,
  ownThread = false,
): void {
  editor
    .chain()
    .focus()
    .insertContentAt(at, [
      { type: 'mention', attrs: { target, label, ownThread } },
      { type: 'text', text: ' ' },
    ])
    .run()
}

export function useAtMentionSuggestions(options: {
  place: () => ComposerPlace
  /** Sends the prompt after an agent was chosen for a new thread. Missing in prompts that can't start threads. */
  launch?: () => void
}): ReturnType<typeof createSuggestionExtension> {
  const store = useVelmora()
  const definitions = useAgentDefinitions()
  const editor = useAgentDraftEditor()

  function mention(
    heading: string,
    target: MentionTarget,
    label: string,
    query: string,
    shown: Partial<SuggestionRow>,
  ): SuggestionRow {
    return {
      key: JSON.stringify(target),
      heading,
      label,
      isBestMatch: beginsWith(label.replace(/^@/, ''), query),
      ...shown,
      pick(composer, range, { withShift }) {
        const { doc } = composer.state
        const others = doc.textBetween(0, range.from) + doc.textBetween(range.to, doc.content.size)
        const ownThread = withShift && !!shown.agent && !!options.launch
        insertMention(composer, range, target, label, ownThread)
        // Send now if the prompt already contains other text. Otherwise the person still has to write it.
        if (ownThread && others.trim()) options.launch!()
      },
    }
  }
  // The app's own agent is left out in threads that have an assistant purpose. Its row has no
  // `agent`, so Shift never gives it a thread of its own.
  function agents(query: string): SuggestionRow[] {
    const { cwd, purpose } = options.place()
    const projectId = store.getProjectIdForCwd(cwd)
    const offersAssistant = !isAssistantThreadPurpose(purpose)
    const assistant =
      offersAssistant && 'orvo'.includes(query)
        ? [
            mention('Agents', 'orvo', '@orvo', query, {
              description: 'App agent',
              isOrvo: true,
              isCode: true,
            }),
          ]
        : []
    return [
      ...assistant,
      ...findMentionableAgents(definitions.agents, projectId, query).map(agent =>
        mention('Agents', { agentId: agent.id }, `@${agent.handle}`, query, {
          description: agent.description,
          agent,
          isCode: true,
        }),
      ),
    ]
  }
  /**
   * While the query may mean a file, no thread is highlighted: "car" is more likely the file cart.js than a thread with a similar
   * title.
   */
  const mayMeanFile = (query: string) =>
    query !== '' && (isSearching.value || found.value.some(file => isFileMeant(file, query)))
  // Sorts before cutting, so that the eight kept are those with the latest `updatedAt` among the
  // matches. Without an active space, threads of all projects are offered. Otherwise a thread's
  // project is found by its root path, or by its folder if it has none.
  function threads(query: string): SuggestionRow[] {
    const { threadId: own } = options.place()
    const space = store.activeSpace.value
    return Object.values(store.state.aiThreadSummaries)
      .filter(
        ({ archived, purpose, threadId }) => threadId !== own && !archived && isUserThreadPurpose(purpose),
      )
      .map(threadSummaryToHistoryEntry)
      .filter(({ link }) => isListableThreadLink(link))
      .filter(
        ({ cwd, projectRootPath }) => !space || store.getProjectIdForCwd(projectRootPath ?? cwd) === space,
      )
      .filter(entry => threadDisplayTitle(entry).toLowerCase().includes(query))
      .toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
      .slice(0, MAX_THREADS)
      .map(entry =>
        mention('Threads', { thread: entry.id }, threadDisplayTitle(entry), query, {
          icon: 'i-lucide-message-square',
          ...(mayMeanFile(query) && { isBestMatch: false }),
        }),
      )
  }

  const newAgent: SuggestionRow = {
    key: 'new-agent',
    heading: '',
    label: 'New agent',
    icon: 'i-lucide-plus',
    isMuted: true,
    isLastResort: true,
    pick(composer, range) {
      composer.chain().focus().deleteRange(range).run()
      editor.editingAgentId = 'new'
      store.openSettings('agents')
    },
  }
  const suggestions = createSuggestionExtension({
    name: 'aiAtMentionSuggestions',
    char: '@',
    label: 'Mentions',
    // An Enter during the search waits for its end, unless a best match is highlighted or a row
    // was chosen before.
    isSearching: () => isSearching.value,
    rows(text) {
      const query = text.toLowerCase()
      return [
        ...agents(query),
        ...threads(query),
        ...found.value.map(file =>
          mention('Files', { file: file.path }, file.basename, query, {
            description: file.dirname,
            icon: 'i-lucide-file',
            isCode: true,
            isBestMatch: isFileMeant(file, query),
          }),
        ),
        newAgent,
      ]
    },
  })

  // The search needs the query from `suggestions`, whose rows in turn need `found` and
  // `isSearching`. This circle works because the extension calls `rows` and `isSearching` only
  // once there is a match, when both constants are set. Calling them during the setup would throw.
  const { found, isSearching } = useProjectFileMatches(
    () => suggestions.query.value,
    () => options.place().cwd,
  )
  // Reload the agents when the list opens. Their files can be edited outside the application, which sends no event.
  watch(
    () => suggestions.query.value !== null,
    isOpen => isOpen && void definitions.refresh().catch(() => {}),
  )
  return suggestions
}
