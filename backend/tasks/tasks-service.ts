import type { Task, TaskOverrides } from '@shared/contract/task-records.ts'
import type { TaskOverridesPatch } from '@shared/contract/tasks.ts'
import { mapWorkflowPhases } from '@shared/task-sizes.ts'
import { dropAbsentFields } from '@shared/value-coercers.ts'
import { LinkedWorktrees } from '../git/linked-worktrees.ts'
import type { Backend, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { findProject } from '../workspace/app-data.ts'
import { createTask, requireTitle } from './new-task.ts'
import { moveTask } from './move-task.ts'
import { TaskComments } from './task-comments.ts'
import { TaskDeletion } from './task-deletion.ts'
import { TaskRecords } from './task-records.ts'
import { nearestEnv, setBlockers, setParent } from './task-relations.ts'
import { resolveTaskSettings } from './task-settings.ts'
import { TASK_STATUSES } from './task-statuses.ts'

const WORKTREE = 'wt:'

/** A field of null goes; of a map of steps only the steps in the patch change. */
function patchOverrides(overrides: TaskOverrides | undefined, patch: TaskOverridesPatch): TaskOverrides {
  const result: Record<string, unknown> = { ...overrides }
  for (const [key, value] of Object.entries(patch)) {
    const isPerStep = key === 'stepModes' || key === 'ai'
    const steps = isPerStep && value ? { ...(result[key] as object), ...(value as object) } : undefined
    result[key] = steps ? mapWorkflowPhases(steps, step => step ?? undefined) : (value ?? undefined)
  }
  return dropAbsentFields(result) as TaskOverrides
}

/** The boards of the projects: what is to be done, in which order, and what was said about it. */
export function createTasksService(backend: Backend): Service {
  const records = new TaskRecords(backend)
  const deletion = new TaskDeletion(records)
  const comments = new TaskComments(records)
  const worktrees = new LinkedWorktrees(backend)

  /** Changes one task and answers it as it is afterwards. */
  function change(taskId: string, work: Parameters<typeof records.edit>[1]): Task {
    records.edit(records.get(taskId).projectId, work)
    return records.get(taskId)
  }
  function setEnv(taskId: string, envId: string | null, created = false): Task {
    return change(taskId, edit => {
      const from = edit.get(taskId).envId
      if (from === envId) return
      edit.update(taskId, { envId })
      edit.event(taskId, 'user', { kind: 'envAssigned', envId, from, created })
    })
  }

  return {
    handlers: {
      // The first that a page asks of tasks. Earlier nothing may be read: the records may need a repair.
      list_task_statuses() {
        deletion.purgeOld()
        return [...TASK_STATUSES]
      },
      list_tasks: ({ projectId }) => [...records.tasksOf(projectId).values()],
      get_task({ taskId }) {
        const task = records.find(taskId)
        if (!task) return null
        const { store } = records
        return {
          task,
          timeline: store.listParts('entry', taskId),
          reviews: store.listParts('review', taskId),
        }
      },
      list_task_slice_proposals: ({ taskId }) => records.store.listParts('proposal', taskId),
      list_task_summaries: ({ projectId }) => records.summaries(projectId),
      set_task_project_interest({ projectIds }) {
        records.setInterest(projectIds)
        return null
      },
      get_effective_task_settings({ taskId }) {
        const task = records.get(taskId)
        return resolveTaskSettings(readSettings(backend.database.documents), task.projectId, task)
      },
      get_effective_project_task_settings: ({ projectId }) =>
        resolveTaskSettings(readSettings(backend.database.documents), projectId),
      find_task_for_worktree({ cwd }) {
        const envId = WORKTREE + cwd
        for (const projectId of records.store.listProjects())
          for (const task of records.tasksOf(projectId).values()) if (task.envId === envId) return task
        return null
      },
      resolve_task_env({ taskId }) {
        const task = records.get(taskId)
        const envId = nearestEnv(records.tasksOf(task.projectId), task)
        if (envId?.startsWith(WORKTREE)) return { cwd: envId.slice(WORKTREE.length) }
        return { cwd: findProject(backend.database.documents, task.projectId).path }
      },

      create_task: ({ projectId, draft }) => createTask(records, projectId, draft),
      update_task: ({ taskId, patch }) =>
        change(taskId, edit => {
          const { title, size } = edit.get(taskId)
          const next = { ...patch, ...(patch.title !== undefined && { title: requireTitle(patch.title) }) }
          edit.update(taskId, next)
          if (next.title !== undefined && next.title !== title)
            edit.event(taskId, 'user', { kind: 'titleChanged', from: title, to: next.title })
          if (next.size !== undefined && next.size !== size)
            edit.event(taskId, 'user', { kind: 'sizeChanged', to: next.size })
        }),
      update_task_plan: ({ taskId, markdown }) =>
        change(taskId, edit => {
          const workstreams = edit.get(taskId).plan?.workstreams ?? []
          edit.update(taskId, { plan: markdown.trim() ? { markdown, workstreams } : null })
        }),
      update_task_overrides: ({ taskId, patch }) =>
        change(taskId, edit => {
          edit.update(taskId, { overrides: patchOverrides(edit.get(taskId).overrides, patch) })
        }),
      move_task: request => moveTask(records, request),
      set_task_blocked_by: ({ taskId, blockerIds }) =>
        change(taskId, edit => setBlockers(edit, taskId, blockerIds)),
      set_task_parent: ({ taskId, parentId }) => change(taskId, edit => setParent(edit, taskId, parentId)),
      set_task_env: ({ taskId, envId }) => setEnv(taskId, envId),
      async create_task_env({ taskId, allowLowDisk }) {
        const { projectId, number, title } = records.get(taskId)
        const { documents } = backend.database
        const worktree = await worktrees.create({
          cwd: findProject(documents, projectId).path,
          threadId: null,
          nameHint: `${number} ${title}`,
          parentDir: readSettings(documents).gitWorktreeParentDirectory || null,
          allowLowDisk,
        })
        return { task: setEnv(taskId, WORKTREE + worktree.path, true), worktree }
      },
      delete_task: ({ taskId, deleteChildren }) => ({ batchId: deletion.delete(taskId, deleteChildren) }),
      restore_task_batch: ({ batchId }) => deletion.restore(batchId),
      purge_deleted_tasks({ batchId }) {
        records.store.purge(batchId)
        return null
      },

      add_task_comment: ({ taskId, body, attachments }) => comments.add(taskId, body, attachments),
      edit_task_comment: ({ entryId, body, attachments }) => comments.edit(entryId, body, attachments),
      delete_task_comment: ({ entryId }) => ({ batchId: deletion.deleteComment(entryId) }),
      restore_task_comment: ({ entryId }) => deletion.restoreComment(entryId),

      preview_task_completion: () => ({
        action: 'nothing',
        skipped: false,
        files: 0,
        commits: 0,
        paths: [],
        push: false,
        branch: null,
        targetBranch: null,
        migrateMode: null,
        envKind: null,
        pullRequestDraft: false,
        branchCheckout: null,
        warnings: [],
        refusal: null,
      }),
    },
  }
}
