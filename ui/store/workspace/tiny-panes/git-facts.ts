/*
 * Builds the previews of git panes: changes, commit graphs, diffs, file histories and blames. Each
 * case asks the store for what it holds and takes a missing result as not loaded. Fields that
 * depend on it then stay undefined, and several footers fall back to the folder in the binding.
 * Branch chips and the distance to the upstream are worded by the same helpers in the cases that
 * show them.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getParentPath } from '@shared/paths.ts'
import { formatRelativeTime } from '@/model/app/texts/relative-time.ts'
import {
  authorInitials,
  sumLineCounts,
  type TinyPaneChipSpec,
  type TinyPaneFacts,
  topChangedFiles,
} from '@/model/workspace/panes/tiny-pane.ts'
import { commitMessageOf } from '@/model/git/state.ts'
import type { Velmora } from '../../store-slices.ts'

const branchChip = (branch: string | null | undefined): TinyPaneChipSpec | undefined =>
  branch ? { text: branch, mono: true, icon: 'i-lucide-git-branch' } : undefined
const distance = ({ ahead, behind }: { ahead: number; behind: number }) => `↑${ahead} ↓${behind}`

/** Describes what a small preview of a git pane shows. It only uses data that open git panes have loaded. */
export function buildGitTinyPaneFacts(store: Velmora, binding: PaneBinding): TinyPaneFacts {
  switch (binding.kind) {
    case 'gitCommit':
    case 'gitWorktree': {
      const { projectId } = binding
      const isCommit = binding.kind === 'gitCommit'
      const ownPath = store.getProjectById(projectId)?.path
      const path = isCommit ? binding.cwd : binding.worktreePath
      // A worktree pane is always treated as linked, a commit pane only if its folder isn't the
      // project's own: "/shop-fix" is linked when the project lies at "/shop". As long as the
      // project isn't found, a commit pane counts as not linked.
      const isLinked = !isCommit || (!!ownPath && path !== ownPath)
      const worktree = isLinked
        ? store.getGitLinkedWorktreeSnapshot(projectId, path)
        : store.getGitWorktree(projectId)
      // The snapshot of the repository is found by project alone and knows nothing of the pane's
      // folder. It may therefore not stand in for a linked worktree, whose branch can be a
      // different one.
      const summary = worktree?.summary ?? (isLinked ? null : store.getGitRepoSnapshot(projectId)?.summary)
      // False for a worktree pane, and empty for a message of blanks. Both become undefined at the
      // headline, and both leave room for the third file row.
      const draft = isCommit && commitMessageOf(store.state.git, binding, ownPath)?.trim()
      const changed = worktree ? [...worktree.staged, ...worktree.unstaged] : []
      // Call this only when worktree is set, as the stats below do; the assertion relies on it.
      const stat = (text: 'staged' | 'unstaged') => {
        const files = worktree![text]
        return { text, count: files.length, counts: sumLineCounts(files) }
      }
      // With a draft message as the headline, two changed files are listed instead of three. A
      // commit pane shows its distance, such as "↑2 ↓1", once a summary is known; otherwise the
      // footer is the folder.
      return {
        chip: branchChip(summary?.branch),
        summary: worktree && isCommit ? pluralizeCount(changed.length, 'file') : undefined,
        headline: draft || undefined,
        headlineLines: 2,
        stats: worktree ? [stat('staged'), stat('unstaged')] : undefined,
        rows: topChangedFiles(changed, draft ? 2 : 3),
        footer:
          isCommit && summary
            ? { text: distance(summary), end: worktree ? pluralizeCount(changed.length, 'file') : undefined }
            : { path },
      }
    }
    case 'gitCommitGraph': {
      const graph = store.getGitCommitGraph(binding.projectId, binding.branchMode, binding.branchRefs)
      const snapshot = store.getGitRepoSnapshot(binding.projectId)
      // Until the graph is loaded, the recent commits of the snapshot fill the rows. A loaded
      // graph without rows stays empty, because ?? only skips null and undefined.
      const commits = graph?.rows.map(({ commit }) => commit) ?? snapshot?.recentCommits ?? []
      return {
        chip: branchChip(snapshot?.summary.branch),
        isGraph: true,
        rows: commits.slice(0, 5).map(({ subject, shortSha }) => ({ text: subject, meta: shortSha })),
        footer: snapshot ? { text: distance(snapshot.summary) } : { path: binding.cwd },
      }
    }
    case 'gitCommitDiff':
    case 'gitRefDiff': {
      // Both kinds end up with a list of files and share the rest. Only a commit has a subject for
      // the headline; a comparison of refs shows its two refs in the well instead.
      const isCommit = binding.kind === 'gitCommitDiff'
      const commit = isCommit ? store.getGitCommitDiff(binding.projectId, binding.commitSha) : null
      const diff = isCommit
        ? commit
        : store.getGitRefDiff(binding.projectId, binding.baseRef, binding.headRef, binding.mergeBase)
      const files = diff?.files
      // The chip of a commit is the start of its hash, which the binding already holds. That of a
      // comparison counts the files and so has to wait until they are loaded.
      return {
        chip: isCommit
          ? { text: binding.commitSha.slice(0, 7), mono: true }
          : files && { text: pluralizeCount(files.length, 'file') },
        headline: commit?.commit.subject,
        headlineLines: 2,
        well: isCommit ? undefined : { parts: [binding.baseRef, binding.headRef], separator: '…' },
        rows: files && topChangedFiles(files),
        footer: files ? { counts: sumLineCounts(files), files: files.length } : { path: binding.cwd },
      }
    }
    case 'gitFileHistory': {
      const history = store.getGitFileHistory(binding.projectId, binding.cwd, binding.path)
      const folder = getParentPath(binding.path)
      // The plus sign says that the count covers just the entries loaded so far: 50 entries with
      // more to come read "50+".
      return {
        chip: history ? { text: `${history.entries.length}${history.hasMore ? '+' : ''}` } : undefined,
        well: folder ? { parts: [folder], muted: true } : undefined,
        rows: history?.entries
          .slice(0, 3)
          .map(({ subject, shortSha }) => ({ text: subject, meta: shortSha })),
      }
    }
    case 'gitBlame': {
      const blame = store.getGitBlame(binding.projectId, binding.cwd, binding.path, binding.rev)
      // A rebase keeps the author's time but renews the committer's, so the latter tells what came
      // last. The times are compared as text, which matches their order only while they share one
      // ISO format and time zone.
      const latest = Object.values(blame?.commits ?? {}).toSorted((a, b) =>
        b.committerTime.localeCompare(a.committerTime),
      )[0]
      // A blame without commits leaves latest undefined, and the spread then adds nothing. Without
      // a revision, the footer names the working tree.
      return {
        chip: blame ? { text: `${blame.totalLines} lines` } : undefined,
        ...(latest && {
          caption: 'Latest change',
          headline: latest.summary,
          headlineLines: 2,
          rows: [
            {
              text: latest.author,
              avatar: authorInitials(latest.author),
              meta: `${formatRelativeTime(latest.committerTime)} · ${latest.shortSha}`,
            },
          ],
        }),
        footer: { text: binding.rev ?? 'Working tree' },
      }
    }
    default:
      return {}
  }
}
