import type {
  Task,
  TaskDraft,
  TaskReviewRecord,
  TaskSliceProposal,
  TaskStatus,
  TaskSummarySnapshot,
  TaskTimelineEntry,
} from '@shared/contract/task-records.ts'

export interface LoadedTasks {
  byId: Record<string, Task>
  loaded: boolean
}
export interface TaskTimeline {
  entries: TaskTimelineEntry[]
  loaded: boolean
  reviews?: TaskReviewRecord[]
}
export interface LoadedProposals {
  byId: Record<string, TaskSliceProposal>
  loaded: boolean
}
/** Where a person has put a task whose move isn't answered yet. */
export interface TaskMoveUnderWay {
  status: string
  rank: number
  /** The task as the backend tells it. */
  known: Task
}
export interface TasksState {
  /** The columns, in order; empty until loaded. */
  statuses: TaskStatus[]
  byProject: Record<string, LoadedTasks>
  moves: Record<string, TaskMoveUnderWay>
  timelines: Record<string, TaskTimeline>
  proposals: Record<string, LoadedProposals>
  /** New tasks that are being written. */
  drafts: Record<string, TaskDraft>
  /** Where the tasks that were begun belong. */
  draftProjects: Record<string, string>
  /** The description with which some of them began, which nobody has written there. */
  draftQuotes: Record<string, string>
  /** The project whose task settings are open. */
  settingsProjectId: string | null
  summaries?: Record<string, TaskSummarySnapshot>
}
export function defaultTasksState(): TasksState {
  return {
    statuses: [],
    byProject: {},
    moves: {},
    timelines: {},
    proposals: {},
    drafts: {},
    draftProjects: {},
    draftQuotes: {},
    settingsProjectId: null,
  }
}

/** Tasks, their boards and their timelines. */
export interface TasksAreaState {
  tasks: TasksState
}
export function defaultTasksAreaState(): TasksAreaState {
  return { tasks: defaultTasksState() }
}
