import { isPathInside } from '@shared/paths.ts'
import type { Documents } from '../../storage/documents.ts'
import { listProjects, readPart } from '../../workspace/app-data.ts'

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
