import { isPathInside } from '@shared/paths.ts'
import { startedThreadTitle } from '@/model/ai/threads/thread-entries.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'

/**
 * Says who is at work, or waits for an answer, in the folder that a project's branch is checked out in, and how they would
 * go on; null when nobody is.
 */
export function describeAgentAtWork(projectId: string, goesOn: string): string | null {
  const { state, getGitRepoSnapshot, getProjectById } = useVelmora()
  // A project may lie below the top of its repository, whose files change as one.
  const folders = [getProjectById(projectId)?.path, getGitRepoSnapshot(projectId)?.summary.rootPath]
  const isWithin = (cwd: string) =>
    folders.some(
      folder =>
        folder &&
        isPathInside(cwd, folder) &&
        !state.git.linkedWorktrees[projectId]?.some(
          ({ path }) => path.length > folder.length && isPathInside(cwd, path),
        ),
    )
  const worker = Object.values(state.aiThreadSummaries).find(({ busy, cwd }) => busy && isWithin(cwd))
  return worker
    ? `“${startedThreadTitle(worker) ?? worker.title}” works in this folder and would go on ${goesOn}.`
    : null
}

/**
 * To be asked before a project's folder goes to another branch or commit: an agent at work there would go on with other
 * files. A reason of its own is asked about in any case, with the same question.
 */
export async function mayMoveCheckout(
  projectId: string,
  question: { title: string; confirmLabel: string; goesOn: string; reason?: string | null },
): Promise<boolean> {
  const { title, confirmLabel, goesOn, reason } = question
  const description = [reason, describeAgentAtWork(projectId, goesOn)].filter(Boolean).join(' ')
  if (!description) return true
  return (await askConfirmation({ title, description, confirmLabel, confirmColor: 'warning' })) === true
}
