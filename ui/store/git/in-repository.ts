import type { Project } from '@shared/contract/workspace.ts'
import { isDoneByItself } from '@/platform/hand.ts'
import type { Velmora } from '../useVelmora.ts'
import { openProjectCommitPane } from './open-project-commit-pane.ts'

/**
 * Runs a git command that is meant for this project. If git can't work there yet, opens the project's commit pane instead, which
 * says why, and offers to create a repository or to trust it. The command never goes to another project.
 */
export async function inRepository<T>(
  store: Velmora,
  project: Project,
  act: () => T,
): Promise<Awaited<T> | false> {
  const isByItself = isDoneByItself()
  // After the start, the repositories are read one by one.
  const snapshot =
    store.getGitRepoSnapshot(project.id) ??
    (await store.refreshGitProject(project.id, { includeBranches: false, silent: true }))
  if (snapshot) return await act()
  if (isByItself) {
    const failure = store.state.git.readFailures[project.id]
    throw new Error(`${project.name}: ${failure?.message ?? 'It has no Git repository yet.'}`)
  }
  await openProjectCommitPane(store, project)
  return false
}
