/*
 * Turns a project and the data of a git row into pane bindings through the shared factories,
 * composing each label from parts joined by ` · `. `renameBranchIn` later takes labels apart at
 * that separator or at `…`, so the label format and its split pattern have to change together. It
 * rewrites bindings of kind `gitCommitGraph` and `gitRefDiff` and hands back other kinds as they
 * are.
 */
import { branchLabel } from '@shared/project-envs.ts'
import type { GitBranch, GitLinkedWorktree, GitLogCommit } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import {
  createGitCommitBinding,
  createGitCommitDiffBinding,
  createGitCommitGraphBinding,
  createGitWorktreeBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import type {
  GitCommitBinding,
  GitCommitDiffBinding,
  GitCommitGraphBinding,
  GitRefDiffBinding,
  PaneBinding,
  GitWorktreeBinding,
} from '@shared/workspace/pane-binding-types.ts'

// Bindings of the panes that the explorer's git rows open, by click or when dragged into the workspace.

type Place = Pick<Project, 'id' | 'name' | 'path'>

export function gitPanelBinding({ id, name, path }: Place): GitCommitBinding {
  return createGitCommitBinding(id, path, `Git · ${name}`)
}
export function commitDiffBinding(
  { id, name, path }: Place,
  { sha, shortSha }: Pick<GitLogCommit, 'sha' | 'shortSha'>,
): GitCommitDiffBinding {
  return createGitCommitDiffBinding(id, path, `Commit · ${name} · ${shortSha}`, sha)
}
export function projectGitTreeBinding({ id, name, path }: Place): GitCommitGraphBinding {
  return createGitCommitGraphBinding(id, path, `Git Tree · ${name}`)
}
export function branchGitTreeBinding(
  { id, path }: Place,
  { name, shortName }: Pick<GitBranch, 'name' | 'shortName'>,
): GitCommitGraphBinding {
  // The binding holds `name`, while the label shows `shortName`, so a rename has to update both.
  return createGitCommitGraphBinding(id, path, `Git Tree · ${shortName}`, 'manual', [name])
}
export function worktreeBinding(
  { id, name, path }: Place,
  worktree: Pick<GitLinkedWorktree, 'path' | 'branch'>,
  /** The name of the row from which the worktree is dragged. */
  called = worktree.branch ? branchLabel(worktree.branch) : 'detached',
): GitWorktreeBinding {
  return createGitWorktreeBinding(id, path, worktree.path, `Worktree · ${name} · ${called}`)
}

/** Updates a pane's binding when its branch is renamed, so that the pane doesn't lose the branch. */
export function renameBranchIn<B extends PaneBinding>(binding: B, before: string, after: string): B {
  // Matches whole refs, short or full, and keeps the form: `refs/heads/search` becomes
  // `refs/heads/find`, and `search` becomes `find`.
  const renamed = (ref: string) =>
    ref === before ? after : ref === `refs/heads/${before}` ? `refs/heads/${after}` : ref
  // The capturing group makes `split` keep the separators, so `join('')` restores the rest of the
  // label unchanged: `main…search` splits into `main`, `…` and `search`, and only the last part is
  // replaced.
  const label = () =>
    (binding as GitRefDiffBinding).label
      .split(/( · |…)/)
      .map(part => (part === branchLabel(before) ? branchLabel(after) : renamed(part)))
      .join('')
  if (binding.kind === 'gitCommitGraph' && binding.branchRefs.some(ref => renamed(ref) !== ref))
    return { ...binding, branchRefs: binding.branchRefs.map(renamed), label: label() }
  if (binding.kind === 'gitRefDiff' && [binding.baseRef, binding.headRef].some(ref => renamed(ref) !== ref))
    return {
      ...binding,
      baseRef: renamed(binding.baseRef),
      headRef: renamed(binding.headRef),
      label: label(),
    }
  // Without a matching ref the same object comes back, so a caller can tell by identity that
  // nothing changed.
  return binding
}
