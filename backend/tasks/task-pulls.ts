import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Task, TaskPullRequestRef } from '@shared/contract/task-records.ts'
import { isSameForge, nonDefaultForgeFields } from '@shared/forge-refs.ts'
import type { Handlers } from '../service.ts'
import type { TaskEdit, TaskRecords } from './task-records.ts'

/** Returns a reference to a pull request in the form in which pages store it: without the forge if that is the usual one. */
function toRef(given: TaskPullRequestRef): TaskPullRequestRef {
  const fields = nonDefaultForgeFields(given) as Pick<TaskPullRequestRef, 'forge' | 'instance'>
  return { ...fields, repoFullName: given.repoFullName.trim(), number: given.number }
}
export const isSamePull = (a: TaskPullRequestRef, b: TaskPullRequestRef) =>
  isSameForge(a, b) && a.number === b.number && a.repoFullName.toLowerCase() === b.repoFullName.toLowerCase()

/**
 * Lists repositories that may be the pull request's under a former name: tasks are linked to a pull request with the same number
 * there, at the same forge.
 */
export function listOtherNames(tasks: readonly Task[], pull: TaskPullRequestRef): Set<string> {
  const linked = tasks.flatMap(({ pullRequests }) => pullRequests ?? [])
  const others = linked.filter(
    other => isSameForge(other, pull) && other.number === pull.number && !isSamePull(other, pull),
  )
  return new Set(others.map(({ repoFullName }) => repoFullName))
}
/** Corrects the links of tasks to a pull request whose repository was renamed. */
export function renamePull(
  records: TaskRecords,
  tasks: readonly Task[],
  from: TaskPullRequestRef,
  to: TaskPullRequestRef,
): void {
  for (const { id, projectId, pullRequests = [] } of tasks) {
    if (!pullRequests.some(known => isSamePull(known, from))) continue
    const others = pullRequests.filter(known => !isSamePull(known, from) && !isSamePull(known, to))
    records.edit(projectId, edit => edit.update(id, { pullRequests: [...others, toRef(to)] }))
  }
}

/** Folders in which a repository can have several templates for pull requests. */
const TEMPLATE_FOLDERS = ['.github/PULL_REQUEST_TEMPLATE', '.gitlab/merge_request_templates']
const TEMPLATE = /^(pull|merge)_request_template\.(md|txt)$/i

async function listTemplates(root: string): Promise<{ path: string }[]> {
  const list = async (folder: string, isTemplate: (name: string) => boolean) => {
    const names = await readdir(join(root, folder)).catch(() => [])
    return names.filter(isTemplate).map(name => ({ path: folder ? `${folder}/${name}` : name }))
  }
  const lists = [
    ...['', '.github', 'docs'].map(folder => list(folder, name => TEMPLATE.test(name))),
    ...TEMPLATE_FOLDERS.map(folder => list(folder, name => /\.(md|txt)$/i.test(name))),
  ]
  return (await Promise.all(lists)).flat()
}

/** Links a pull request to a task. Does nothing if it is linked already. */
export function linkPull(
  edit: TaskEdit,
  taskId: string,
  given: TaskPullRequestRef,
  by: 'user' | 'system',
): void {
  const pull = toRef(given)
  const known = edit.get(taskId).pullRequests ?? []
  if (known.some(other => isSamePull(other, pull))) return
  edit.update(taskId, { pullRequests: [...known, pull] })
  const { repoFullName, number } = pull
  edit.event(taskId, by, { kind: 'pullRequestLinked', unlinked: false, repoFullName, number })
}

export function taskPullHandlers(records: TaskRecords, rootOf: (projectId: string) => string): Handlers {
  function change(taskId: string, work: (edit: TaskEdit) => void): Task {
    records.edit(records.get(taskId).projectId, work)
    return records.get(taskId)
  }
  return {
    tasks_for_pull_request: pull =>
      records.store
        .listProjects()
        .flatMap(projectId => [...records.tasksOf(projectId).values()])
        .filter(task => task.pullRequests?.some(known => isSamePull(known, pull))),
    link_task_pull_request: ({ taskId, ...pull }) =>
      change(taskId, edit => linkPull(edit, taskId, pull, 'user')),
    unlink_task_pull_request: ({ taskId, ...pull }) =>
      change(taskId, edit => {
        const known = edit.get(taskId).pullRequests ?? []
        const left = known.filter(other => !isSamePull(other, pull))
        if (left.length === known.length) return
        edit.update(taskId, { pullRequests: left })
        const { repoFullName, number } = pull
        edit.event(taskId, 'user', { kind: 'pullRequestLinked', unlinked: true, repoFullName, number })
      }),
    list_task_pull_request_templates: ({ projectId }) => listTemplates(rootOf(projectId)),
  }
}
