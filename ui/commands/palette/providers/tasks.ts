/*
 * Builds the palette items for tasks: a board and a draft for each project, an item for each known
 * task, and one for the selected text. Access from the settings is checked first and decides what
 * is listed. The items use only tasks that are already in the store, so
 * `ensureTaskSummariesLoaded` has to fill it for the list to be complete. Items for single tasks
 * are cached by task object, because there can be many of them.
 */
import { taskAccessCanRead, taskAccessCanWrite } from '@shared/tasks/task-permissions.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { TaskSummary } from '@shared/contract/task-records.ts'
import { toRaw } from 'vue'
import { formatTaskLabel, formatTaskRef } from '@/model/tasks/task-display.ts'
import { resolveTaskAccess } from '@/store/tasks/task-access.ts'
import { openTaskDraftFromContext, resolveTaskProjectForContext } from '@/store/tasks/task-from-selection.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { useContextProviders } from '@/store/workspace/routing/context-providers.ts'
import type { CommandPaletteItem, PaletteSource } from '../palette-item.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'

/** Lists the tasks of these projects. The one that was changed last comes first. */
export function listProjectTaskEntries({ state: { tasks } }: Velmora, projects: readonly Project[]) {
  return projects
    .flatMap(project => {
      // Summaries are preferred. Without them, the full records serve if they are marked as
      // loaded. Otherwise the project adds no tasks.
      const { [project.id]: loaded } = tasks.byProject
      // `toRaw` avoids that all tasks are tracked. It isn't needed, because a change brings a new list.
      const known: readonly TaskSummary[] =
        toRaw(tasks.summaries?.[project.id]?.tasks) ?? (loaded?.loaded ? Object.values(loaded.byId) : [])
      // The project is kept beside each task, because the sort below mixes the tasks of different
      // projects.
      return known.map(task => ({ project, task }))
    })
    .toSorted((a, b) => b.task.updatedAt - a.task.updatedAt)
}

/** Caches an item for each task. A changed task is a new object, and gets a new item. */
const taskItems = new WeakMap<TaskSummary, CommandPaletteItem>()

export function buildTaskItems({ store, kbds }: PaletteSource): CommandPaletteItem[] {
  const { state } = store
  const access = resolveTaskAccess(state.settings)
  // Without read access there are no items at all, not even for a new task.
  if (!taskAccessCanRead(access)) return []
  const projects = orderedProjects(store)

  // Each project gets a board item, and a draft item only with write access. The project's name is
  // in the suffix and in the searched text, since the labels are the same for all projects.
  const perProject = projects.flatMap(({ id, name }): CommandPaletteItem[] => [
    {
      id: `task:board:${id}`,
      kind: 'task',
      label: 'View all tasks',
      description: `Open the task board of ${name}`,
      suffix: name,
      icon: 'i-lucide-square-kanban',
      kbds: kbds('openTaskBoard'),
      paneOpen: true,
      search: {
        projectId: id,
        fields: {
          // Most people type "Tasks". The board must then come before settings with that name.
          label: ['Tasks', 'View all tasks'],
          description: name,
          context: `task board kanban tracker tickets open ${name}`,
        },
      },
      // Gets the tasks of this project ready apart from opening the board.
      prepare: () => store.prepareProjectTasks(id),
      onSelect: () => store.openTaskBoardPane(id),
    },
    ...(taskAccessCanWrite(access)
      ? [
          {
            id: `task:new:${id}`,
            kind: 'task' as const,
            label: 'New task…',
            description: `Draft a task in ${name}`,
            suffix: name,
            icon: 'i-lucide-circle-dot',
            paneOpen: true,
            search: {
              projectId: id,
              fields: {
                label: 'New task',
                description: name,
                context: `task tracker create draft ticket ${name}`,
              },
            },
            onSelect: () => store.openNewTaskPane(id),
          },
        ]
      : []),
  ])
  // A map saves a search through the statuses for each task. An unknown status falls back to its
  // raw value.
  const statusLabels = new Map(state.tasks.statuses.map(({ id, label }) => [id, label]))
  const perTask = listProjectTaskEntries(store, projects).map(({ project: { id, name }, task }) => {
    const description = statusLabels.get(task.status) ?? task.status
    const known = taskItems.get(task)
    // The status label and the project name aren't part of the task object, so they can change
    // while the task stays the same. If a project is renamed, the suffix no longer matches and a
    // new item is built.
    if (known?.description === description && known.suffix === name) return known
    const label = formatTaskLabel(task)
    const item: CommandPaletteItem = {
      id: `task:open:${task.id}`,
      kind: 'task',
      label,
      description,
      suffix: name,
      icon: 'i-lucide-circle-dot',
      paneOpen: true,
      search: {
        projectId: id,
        // The title alone is searched, too. If somebody types all of it, the task comes before commands with the same words.
        fields: {
          label: [label, task.title],
          context: `${formatTaskRef(task)} ${task.number} task ${name}`,
        },
      },
      onSelect: () => store.openTaskPane(id, task.id, { label }),
    }
    // Also replaces an outdated item. The map holds the task weakly, so the entry doesn't keep it
    // in memory, even though the item's `onSelect` refers to it.
    taskItems.set(task, item)
    return item
  })
  // The selection comes first, as it is about what the person is doing right now.
  return [...buildSelectionItem({ store, kbds }), ...perProject, ...perTask]
}

/** Returns an item that creates a task and quotes the selected text in it. */
function buildSelectionItem({ store, kbds }: Pick<PaletteSource, 'store' | 'kbds'>): CommandPaletteItem[] {
  const source = useContextProviders().getActive(store.activePaneId.value ?? '')
  // The text is captured only if there is a selection.
  const selected = source?.selection.value && source.capture()
  // The project follows from where the text was taken, not from the active project.
  const projectId = selected && resolveTaskProjectForContext(store, selected.origin)
  if (!source || !projectId) return []
  return [
    {
      id: 'task:from-selection',
      kind: 'task',
      label: 'New task from selection…',
      description: source.selection.value?.label,
      icon: 'i-lucide-circle-dot',
      kbds: kbds('createTaskFromSelection'),
      paneOpen: true,
      search: { projectId, fields: { context: 'task draft ticket quote selection snippet' } },
      onSelect() {
        // Captured again, because the selection may have changed since the list was built. If it
        // is gone, no draft is opened.
        const context = source.capture()
        if (context) openTaskDraftFromContext(store, context)
      },
    },
  ]
}

/**
 * Loads the statuses and the summaries of all projects side by side.
 */
export async function ensureTaskSummariesLoaded(store: Velmora): Promise<void> {
  const reads = store.state.data.projects.map(({ id }) => store.ensureProjectTaskSummaries(id))
  const warn = (error: unknown) => console.warn('[tasks] summary load failed', error)
  // Each read handles its own failure, so one project that can't be loaded only logs a warning.
  // The promise is fulfilled once all reads have ended.
  await Promise.all([store.ensureTaskStatuses(), ...reads].map(read => read.catch(warn)))
}
