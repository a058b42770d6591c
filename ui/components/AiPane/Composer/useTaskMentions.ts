import type { Project } from '@shared/contract/workspace.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { taskSizesFromSettings } from '@shared/task-sizes.ts'
import { computed, type ComputedRef, reactive, watch } from 'vue'
import type { CommandPaletteItem } from '@/commands/palette/palette-item.ts'
import { searchPaletteItems } from '@/commands/palette/search-ranking.ts'
import { createTaskAiContext } from '@/model/tasks/task-ai-context.ts'
import { formatTaskLabel, taskStatusFace } from '@/model/tasks/task-display.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { canReadTasks } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { createSuggestionExtension } from './suggestion-menu.ts'
import type { ComposerPlace } from './useAtMentionSuggestions.ts'
import type { PromptContexts } from './usePromptContexts.ts'

const MAX_SHOWN = 8

/** Tasks that match the query, best match first, then the most recently changed. */
export function rankTaskMentions(tasks: readonly Task[], query: string, limit = MAX_SHOWN): Task[] {
  const byId = new Map(tasks.map(task => [task.id, task]))
  const recent = tasks.toSorted((a, b) => b.updatedAt - a.updatedAt)
  if (!query) return recent.slice(0, limit)
  const items = recent.map((task): CommandPaletteItem => ({
    id: task.id,
    kind: 'task',
    label: formatTaskLabel(task),
    search: { fields: { context: String(task.number) } },
  }))
  return searchPaletteItems(items, query, { limit }).map(({ item }) => byId.get(item.id)!)
}

/**
 * Whether the query is the task's number or begins a word of its title. Otherwise it may be no task at all, but a colour such as
 * “#fff”.
 */
export function meansTask({ number, title }: Task, query: string): boolean {
  const word = query.toLowerCase()
  if (query === String(number)) return true
  return (
    /\p{L}/u.test(query) &&
    title
      .toLowerCase()
      .split(/[^\p{L}\p{N}]+/u)
      .some(part => part.startsWith(word))
  )
}

/** Projects whose tasks can be mentioned: the thread's own, or all for the assistant. */
function useTaskProjects(place: () => ComposerPlace): ComputedRef<readonly Project[]> {
  const { getProjectForCwd, state } = useVelmora()
  return computed(() => {
    if (!canReadTasks(state.settings)) return []
    if (place().purpose === 'orvo') return state.data.projects
    const own = getProjectForCwd(place().cwd)
    return own ? [own] : []
  })
}

export function useComposerTriggers(place: () => ComposerPlace): ComputedRef<readonly string[]> {
  const projects = useTaskProjects(place)
  return computed(() => (projects.value.length ? ['@', '#', '/'] : ['@', '/']))
}

export function useTaskMentions(options: {
  place: () => ComposerPlace
  pane: () => PaneAddress
  contexts: () => PromptContexts
}): ReturnType<typeof createSuggestionExtension> {
  const store = useVelmora()
  const { state } = store
  const loading = reactive(new Set<string>())
  const spansProjects = () => options.place().purpose === 'orvo'

  const projects = useTaskProjects(options.place)

  async function load(projectId: string): Promise<void> {
    if (state.tasks.byProject[projectId]?.loaded || loading.has(projectId)) return
    loading.add(projectId)
    try {
      await store.ensureProjectTasks(projectId)
    } catch (error) {
      console.warn('[tasks] # mentions could not load tasks', projectId, error)
    } finally {
      loading.delete(projectId)
    }
  }
  function find(query: string): Task[] {
    const loaded = projects.value.flatMap(({ id }) => {
      const tasks = state.tasks.byProject[id]
      return tasks?.loaded ? Object.values(tasks.byId) : []
    })
    const ranked = rankTaskMentions(loaded, query)
    // Group tasks by project, in the order of each project's best match.
    const order = [...new Set(ranked.map(({ projectId }) => projectId))]
    return ranked.toSorted((a, b) => order.indexOf(a.projectId) - order.indexOf(b.projectId))
  }

  const suggestions = createSuggestionExtension({
    name: 'aiPaneTaskSuggestion',
    char: '#',
    label: 'Tasks',
    isSmall: true,
    requiresNavigation: true,
    isSearching: () => loading.size > 0 && /[\p{L}\d]/u.test(suggestions.query.value ?? ''),
    emptyText(query) {
      if (!projects.value.length) return ''
      if (projects.value.some(({ id }) => loading.has(id))) return 'Loading tasks…'
      return query ? 'No matching tasks' : 'No tasks'
    },
    rows: query =>
      find(query).map(task => ({
        key: task.id,
        heading: spansProjects() ? projects.value.find(({ id }) => id === task.projectId)?.name : undefined,
        label: `#${task.number}`,
        isMuted: true,
        description: task.title,
        taskStatus: taskStatusFace(task, state.tasks.statuses),
        isBestMatch: meansTask(task, query),
        pick(editor, range) {
          const context = createTaskAiContext(
            state.tasks,
            task,
            options.pane(),
            taskSizesFromSettings(state.settings),
          )
          // Insert the context first. The typed query is deleted only if the context fits into the prompt.
          if (options.contexts().insertContext(context)) editor.commands.deleteRange(range)
        },
      })),
  })
  watch(
    () => suggestions.query.value !== null,
    isOpen => {
      if (isOpen) for (const { id } of projects.value) void load(id)
    },
    // The tasks have to be marked as loading before the list is shown. Otherwise, it would briefly say that there are none.
    { flush: 'sync' },
  )
  return suggestions
}
