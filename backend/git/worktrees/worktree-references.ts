import { sep } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import type { Database } from '../../storage/database.ts'
import type { Documents } from '../../storage/documents.ts'
import { listProjects, readPart } from '../../workspace/app-data.ts'
import { HOME } from './worktree-identity.ts'

/**
 * Says what of Orvo's records still refers to a worktree. Such a worktree is never removed without asking. Null if nothing does.
 */
export function findReference(documents: Documents, worktreePath: string): string | null {
  const project = listProjects(documents).find(({ path }) => isPathInside(path, worktreePath))
  if (project) return `“${project.name}” is one of your projects`
  // Steps and triggers name folders in many ways, also within commands. So the path is searched in all of their texts.
  const name = JSON.stringify(worktreePath).slice(1, -1)
  const automation = readPart(documents, 'automations').find(
    ({ enabled, graph }) => enabled && JSON.stringify(graph).includes(name),
  )
  return automation ? `the automation “${automation.name}” uses it` : null
}
/** Says as a sentence what refers to a worktree, for the question before the worktree is deleted. */
export function describeReference(documents: Documents, worktreePath: string): string | null {
  const reference = findReference(documents, worktreePath)
  return reference && `${reference.charAt(0).toUpperCase()}${reference.slice(1)}.`
}

/**
 * Lists the names of all worktrees in a folder that a thread, task, automation, pane or project mentions, also of those that are
 * gone. Another worktree with such a name would be taken for the former one.
 */
export function listRememberedNames({ sql }: Database, parent: string): string[] {
  const start = JSON.stringify(parent + sep).slice(1, -1)
  // The homes of deleted threads and tasks don't count.
  const records = [`(SELECT body FROM doc WHERE kind != '${HOME}')`, 'ai_summary', 'task', 'task_part']
  const texts = records.flatMap(
    table => sql.prepare(`SELECT body FROM ${table} WHERE instr(body, ?) > 0`).pluck().all(start) as string[],
  )
  const names = texts.flatMap(text => text.split(start).slice(1)).map(rest => /^[^"/\\]*/.exec(rest)![0])
  return [...new Set(names)]
}
