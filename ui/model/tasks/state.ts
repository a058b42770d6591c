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
/** An optimistic move of a task, until the backend has answered. */
export interface TaskMoveUnderWay {
  status: string
  rank: number
  known: Task
}
export interface TasksState {
  /** The board's columns in order; empty until loaded. */
  statuses: TaskStatus[]
  byProject: Record<string, LoadedTasks>
  moves: Record<string, TaskMoveUnderWay>
  timelines: Record<string, TaskTimeline>
  proposals: Record<string, LoadedProposals>
  /** New tasks that aren't created yet, by draft id. */
  drafts: Record<string, TaskDraft>
  /** Project ids of the drafts. */
  draftProjects: Record<string, string>
  /** Text that a draft was created with, such as a selection. It alone doesn't make the draft worth keeping. */
  draftQuotes: Record<string, string>
  settingsProjectId: string | null
  summaries?: Record<string, TaskSummarySnapshot>
}
function defaultTasksState(): TasksState {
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

export interface TasksAreaState {
  tasks: TasksState
}
export function defaultTasksAreaState(): TasksAreaState {
  return { tasks: defaultTasksState() }
}
