/*
 * Lists the git commands that suit the current state of a repository, as rows with texts, search
 * words and a function to run. The bulk is written as short tuples, which `inPane` turns into
 * rows. `listCommands` joins the rows for a running operation, the last commit, the branch, pull
 * requests, remotes and stashes, leaving out what the snapshot rules out. `listWorktreeCommands`
 * reuses only `checkoutRows`, pointed at the worktree's folder. Listing has no effect on the
 * repository; work starts when a row's `run` or `prepare` is called.
 */
import type { ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import type { GitLinkedWorktree, GitRepoSnapshot } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { branchLabel } from '@shared/project-envs.ts'
import { isPublishedAs } from '@/model/git/branch-rows.ts'
import { listConflicts } from '@/model/git/change-sections.ts'
import { describeGitOperation, isGitSequenceOperation } from '@/model/git/operation-texts.ts'
import { useGitActions } from '@/store/git/useGitActions.ts'
import { useGitBranchActions } from '@/store/git/useGitBranchActions.ts'
import { useGitCommitActions } from '@/store/git/useGitCommitActions.ts'
import { useGitStashActions } from '@/store/git/useGitStashActions.ts'
import { openPullRequestCreate } from '@/store/pull-requests/open-create.ts'
import type { Velmora } from '@/store/useVelmora.ts'

/** A git command for one project, from which a palette item is built. `key` becomes part of the item's id. */
export interface GitCommandRow {
  /**
   * `listWorktreeCommands` appends `-worktree`, so `stash` for the project's own folder and
   * `stash-worktree` don't share an id.
   */
  key: string
  label: string
  description: string
  icon: string
  /**
   * Rows made by `inPane` get `git` in front of these words. Rows that are written out as objects
   * must contain all their words themselves.
   */
  words: string
  /** Words by which the command is found first. For people who don't know its name. */
  purpose?: string
  /**
   * Further names of the command, such as `History` for the commit tree.
   */
  names?: readonly string[]
  /** Words of which the person must type one to find the command. */
  onlyFor?: string
  /**
   * May return a promise, as the rows for the last commit do. The type promises nothing about the
   * result, so it can't be used without checking it.
   */
  run: () => unknown
  /** Called when the command is highlighted, to load the data that it will show. */
  prepare?: () => void
  /** The shortcut that does the same, and the scope in which that works. */
  keys?: { command: ShortcutCommandId; scope: 'workspace' | 'gitPane' }
  /**
   * The file with the conflict. Only the rows for resolving conflicts set it.
   */
  path?: string
  /** The branch on which the command acts, if it isn't the one in the project's own folder. */
  at?: string
}
/**
 * The short form of a row, in which the position gives the meaning. The shortcut comes before
 * `onlyFor`, so a row that has search words to require but no shortcut must pass `undefined` in
 * between.
 */
type Row = [
  key: string,
  label: string,
  description: string,
  icon: string,
  words: string,
  run: () => unknown,
  keys?: ShortcutCommandId,
  onlyFor?: string,
]
/**
 * `keys` is only added if there is a shortcut, and is otherwise absent. The scope is fixed here,
 * so a command whose shortcut works in the whole workspace has to be written out as an object.
 */
const inPane = ([key, label, description, icon, words, run, command, onlyFor]: Row): GitCommandRow => ({
  key,
  label,
  description,
  icon,
  words: `git ${words}`,
  onlyFor,
  run,
  ...(command && { keys: { command, scope: 'gitPane' } }),
})

/**
 * Returns functions that list the git commands of a repository, in the order in which they are shown. The palette offers them for
 * each repository; commands for the active project alone are in `git.ts`.
 */
export function useGitCommandRows(store: Velmora): {
  /**
   * Only the branch picker uses `worktreePath`. The rows for stashes and the last commit get null
   * as their path here, which stands for the project's own folder.
   */
  listCommands: (
    project: Project,
    snapshot: GitRepoSnapshot,
    /** The worktree in which the person is working. Null for the project's own folder. */
    worktreePath: string | null,
  ) => GitCommandRow[]
  /**
   * Gives the rows for stashes and the last commit, with the worktree's path in place of null.
   */
  listWorktreeCommands: (projectId: string, worktree: GitLinkedWorktree) => GitCommandRow[]
} {
  // Fetched once and shared by the functions below, so listing the rows again doesn't set them up
  // anew.
  const actions = useGitActions()
  const branches = useGitBranchActions()
  const commits = useGitCommitActions()
  const stashes = useGitStashActions()

  function operationRows({ id, name, path }: Project, { summary }: GitRepoSnapshot): GitCommandRow[] {
    const { operation, rootPath } = summary
    const worktree = store.getGitWorktree(id)
    // The changed files are only known while a pane shows them. Otherwise, the merge or rebase has its own list of conflicts.
    const conflicts = worktree
      ? listConflicts(worktree.staged, worktree.unstaged).map(({ path: file }) => file)
      : (operation?.conflictedPaths ?? [])
    // The file is part of the key, so that two conflicted files give two different rows. `path` is
    // added afterwards, because the tuple has no position for it.
    const resolve = conflicts.map(file => ({
      ...inPane([
        `resolve-conflict:${id}:${file}`,
        `Resolve conflict: ${file}`,
        `Open the conflict editor for ${name}`,
        'git-pull-request-arrow',
        'conflict resolve merge rebase',
        () => store.openGitConflictEditor(id, path, file),
      ]),
      path: file,
    }))
    // Files can be in conflict without an operation in progress, for instance after a stash was
    // applied. The rows for resolving them are then returned alone.
    if (!operation) return resolve
    const label = describeGitOperation(operation)
    // Decides what the row for continuing says: `1 conflicted file remains` for 1, `3 conflicted
    // files remain` for 3, and for 0 that the step can be finished.
    const count = operation.conflictedPaths.length
    const rows: Row[] = [
      [
        'operation-continue',
        `Continue: ${label}`,
        count
          ? `${count} conflicted file${count === 1 ? ' remains' : 's remain'}`
          : 'Finish the current step',
        'play',
        `continue operation resume ${operation.kind}`,
        () => commits.continueOperation(id, rootPath),
      ],
      [
        'operation-skip',
        `Skip step: ${label}`,
        'Drop the current step and move to the next one',
        'skip-forward',
        `skip operation step ${operation.kind}`,
        () => commits.skipOperation(id, rootPath),
        undefined,
        'skip',
      ],
      [
        'operation-abort',
        `Abort: ${label}`,
        'Undo the operation and restore where it started',
        'x',
        `abort operation cancel ${operation.kind}`,
        () => commits.abortOperation(id, rootPath),
        undefined,
        'abort cancel',
      ],
    ]
    // Git can skip a step while it replays commits, as in a rebase, but a merge has no steps to
    // skip. The row is filtered by its key, so renaming the key here or above without the other
    // would offer it everywhere.
    const offered = rows.filter(([key]) => key !== 'operation-skip' || isGitSequenceOperation(operation))
    return [...offered.map(inPane), ...resolve]
  }

  function branchRows({ id }: Project, { summary, branches: known }: GitRepoSnapshot): GitCommandRow[] {
    const { branch, detached, pullRequestPush, upstream } = summary
    // Without a branch, or with a detached HEAD, there is nothing to publish or rename and no
    // target to merge into.
    if (!branch || detached) return []
    // The list of branches may not be known. `current` is then null and `gone` false, so that only
    // the summary decides whether the branch is published.
    const current = known?.find(one => one.current) ?? null
    // Returns a function, so that the picker opens when the row is run and not while the rows are
    // listed.
    const pick = (mode: 'merge' | 'rebase' | 'compare') => () => store.openGitBranchPicker(id, { mode })
    const gone = !!current?.gone
    // A branch whose upstream is gone counts as unpublished, even though an upstream is still
    // configured. `pullRequestPush` overrules everything else: if it is set, publishing isn't
    // offered.
    const isUnpublished = !pullRequestPush && (gone || !isPublishedAs(branch, upstream))
    // The branch actions want an entry as in the list of branches, which may not be loaded. It is
    // therefore made from the summary, with `main` becoming `refs/heads/main`.
    const named = { name: `refs/heads/${branch}`, shortName: branch, kind: 'local' as const, upstream, gone }
    const rows: Row[] = [
      [
        'publish-branch',
        'Publish branch',
        `Push ${branch} and set its upstream`,
        'cloud-upload',
        'branch publish push upstream',
        () => branches.publishBranch(id, named),
      ],
      [
        'rename-branch',
        'Rename branch…',
        `Rename ${branch}`,
        'pencil',
        'branch rename',
        () => store.openGitBranchRenameDialog(id, named),
      ],
      [
        'merge-branch',
        'Merge branch…',
        `Merge another branch into ${branch}`,
        'git-merge',
        'branch merge into',
        pick('merge'),
      ],
      [
        'rebase-branch',
        'Rebase onto…',
        `Replay ${branch} on top of another branch`,
        'git-pull-request-arrow',
        'branch rebase onto replay',
        pick('rebase'),
      ],
      [
        'compare-branch',
        'Compare branch…',
        `Diff another branch against ${branch}`,
        'git-compare',
        'branch compare diff against',
        pick('compare'),
      ],
    ]
    // Filtered by key while the rows are still tuples. The other four rows are offered for any
    // branch.
    return rows.filter(([key]) => key !== 'publish-branch' || isUnpublished).map(inPane)
  }

  function pullRequestRows({ id }: Project, { summary: { branch } }: GitRepoSnapshot): GitCommandRow[] {
    // An explicit null for the repository hides the row, but a missing entry doesn't. Without a
    // branch, there is nothing to open a pull request from.
    if (!branch || store.state.pullRequests.forgeRepoByProjectId[id] === null) return []
    // The current tab may be in another environment than the project's own folder. If that has a
    // worktree with a branch, the description names it; otherwise it names the branch from the
    // snapshot.
    const envId = store.getActiveEnvId(store.state.activeTabId, id)
    const shown = store.getProjectEnvs(id).find(env => env.id === envId)?.worktree?.branch
    return [
      {
        key: 'create-pull-request',
        label: 'Create pull request…',
        description: `Open a pull request from ${shown ?? branch}`,
        icon: 'git-pull-request',
        words: 'github pull request pr create open new',
        run: () => openPullRequestCreate(id),
      },
    ]
  }

  /** Lists the commands that are possible both in the project's own folder and in a worktree. */
  function checkoutRows(id: string, name: string, path: string | null, hasCommits: boolean): GitCommandRow[] {
    // Commands that rewrite the last commit. `path` goes to the actions unchanged: null for the
    // project's own folder, or else the folder of the worktree.
    const ofLastCommit: Row[] = [
      [
        'undo-last-commit',
        'Undo last commit (keep staged)',
        `Reset HEAD~1 in ${name}, keep changes staged`,
        'undo-2',
        'undo reset soft HEAD revert last commit',
        () => commits.undoLastCommit(id, path),
        'undoLastGitCommit',
        'undo commit',
      ],
      [
        'amend-last-commit',
        'Amend last commit',
        `Fold staged changes into the last commit in ${name}`,
        'edit-3',
        'amend last commit no edit fold staged',
        () => commits.amendLastCommit(id, path),
        'amendLastGitCommit',
      ],
      [
        'amend-commit-message',
        'Amend commit message…',
        `Edit the message of the last commit in ${name}`,
        'message-square-text',
        'amend message reword commit subject',
        () => commits.openAmendMessageDialog(id, path),
        'amendLastGitCommitMessage',
      ],
    ]
    // Pop and apply act on the latest stash at once and differ in whether it is kept afterwards.
    // The other two rows open a dialog or a list first.
    const ofStashes: Row[] = [
      [
        'stash',
        'Stash changes…',
        `Save uncommitted changes from ${name}`,
        'archive',
        'stash save shelf wip push',
        () => store.openGitStashDialog(id, path),
        'openGitStashDialog',
      ],
      [
        'stash-pop',
        'Pop latest stash',
        `Apply and remove the most recent stash on ${name}`,
        'archive-restore',
        'stash pop restore latest top',
        () => stashes.popLatestStash(id, path),
        'popLatestGitStash',
        'stash pop restore',
      ],
      [
        'stash-apply',
        'Apply latest stash',
        `Apply the most recent stash on ${name} without dropping it`,
        'download',
        'stash apply restore keep latest top',
        () => stashes.applyLatestStash(id, path),
        undefined,
        'stash',
      ],
      [
        'stash-list',
        'Manage stashes…',
        `Browse, apply, pop, or drop saved stashes on ${name}`,
        'layers',
        'stash list manage view drop apply pop',
        () => store.openGitStashPalette(id, path),
      ],
    ]
    // Without a commit, there is nothing to undo or amend, so only the rows for stashes remain.
    return [...(hasCommits ? ofLastCommit : []), ...ofStashes].map(inPane)
  }

  const listCommands = (
    project: Project,
    snapshot: GitRepoSnapshot,
    worktreePath: string | null,
  ): GitCommandRow[] => {
    const { id, name, path } = project
    const { headSha } = snapshot.summary
    // Shortened for the descriptions, so `3f2a9c1d04` is shown as `3f2a9c1`. Without a commit it
    // is undefined, but the texts that contain it aren't shown then, because `ofHead` is left out
    // below.
    const shortSha = headSha?.slice(0, 7)
    /**
     * Returns a function that acts on the last commit. The known list of commits may be missing or outdated, and is then loaded
     * first.
     */
    const onHead = (act: (commit: GitRepoSnapshot['recentCommits'][number]) => unknown) => async () => {
      // Read from the store when the command runs and not from `snapshot`, because commits may
      // have been added since the rows were listed.
      const [known] = store.getGitRepoSnapshot(id)?.recentCommits ?? []
      // The first commit in the list is only trusted if it is HEAD. If HEAD is `b2` but the list
      // still starts with `a1`, the project is refreshed and the first commit of the new snapshot
      // is used.
      const isNewest = known?.sha === store.getGitRepoSnapshot(id)?.summary.headSha
      const commit = isNewest ? known : (await store.refreshGitProject(id))?.recentCommits[0]
      // If the refresh brings no commit, nothing is done, since acting on the outdated one could
      // revert or tag the wrong commit.
      if (commit) await act(commit)
    }
    // Both rows go through `onHead`, so the commit is determined when the row is chosen.
    const ofHead: Row[] = [
      [
        'revert-head',
        'Revert last commit…',
        `Create a commit undoing ${shortSha}`,
        'undo-2',
        'revert undo commit',
        onHead(commit => commits.revertCommit(id, commit)),
        undefined,
        'revert undo back',
      ],
      [
        'create-tag',
        'Create tag…',
        `Tag ${shortSha} in ${name}`,
        'tag',
        'tag create annotate',
        onHead(commit => store.openGitTagDialog(id, commit)),
      ],
    ]
    // Offered whatever the state of the repository. Each opens a palette in which a tag or file is
    // picked, so choosing the row changes nothing yet.
    const ofRepository: Row[] = [
      [
        'manage-tags',
        'Manage tags…',
        `Push or delete tags in ${name}`,
        'tags',
        'tags manage push delete',
        () => store.openGitTagPalette(id),
      ],
      [
        'file-history',
        'File history…',
        `Commits that touched one file in ${name}`,
        'history',
        'file history log follow',
        () => store.openGitPathPalette(id, 'history'),
      ],
      [
        'blame-file',
        'Blame file…',
        `Who wrote each line of one file in ${name}`,
        'user-round-search',
        'blame annotate author line',
        () => store.openGitPathPalette(id, 'blame'),
      ],
    ]
    // These actions only take the project's id and can't be pointed at a worktree's folder, unlike
    // those in `checkoutRows`. They are listed without looking at the snapshot.
    const withRemote: Row[] = [
      [
        'sync',
        'Sync repository',
        `Pull then push ${name}`,
        'arrow-down-up',
        'sync pull push remote',
        () => actions.sync(id),
        'syncGitRepository',
      ],
      [
        'pull',
        'Pull repository',
        `Pull remote changes into ${name}`,
        'download',
        'pull remote download',
        () => actions.pull(id),
        'pullGitRepository',
      ],
      [
        'pull-rebase',
        'Pull repository (rebase)',
        `Pull remote changes into ${name} with --rebase`,
        'git-pull-request-arrow',
        'pull rebase remote download replay',
        () => actions.pullWithRebase(id),
        'pullGitProjectRebase',
      ],
      [
        'push',
        'Push repository',
        `Push local commits from ${name}`,
        'upload',
        'push remote upload',
        () => actions.push(id),
        'pushGitRepository',
      ],
      [
        'fetch',
        'Fetch repository',
        `Fetch remotes for ${name}`,
        'download',
        'fetch remote',
        () => actions.fetch(id),
        'fetchGitRepository',
      ],
    ]
    // This order is the one shown. A running operation comes first, because it has to be continued
    // or aborted before much else can be done.
    return [
      ...operationRows(project, snapshot),
      ...(headSha ? ofHead : []).map(inPane),
      ...ofRepository.map(inPane),
      ...branchRows(project, snapshot),
      ...pullRequestRows(project, snapshot),
      {
        key: 'commit-graph',
        label: 'Open commit tree',
        description: `Browse commit history for ${name}`,
        icon: 'git-graph',
        words: 'git commit tree history branches',
        purpose: 'graph log',
        names: ['History'],
        // Starts loading while the row is merely highlighted, so the graph can be there sooner.
        // `run` doesn't wait for it.
        prepare: () => store.prepareGitCommitGraph(id, 'auto', []),
        run: () => store.openGitCommitGraphPaneInDedicatedTab(id, path, `Git Tree · ${name}`),
      },
      {
        key: 'branch-picker',
        label: 'Open branch picker',
        description: `Switch branches in ${name}`,
        icon: 'split',
        words: 'git branch',
        purpose: 'new create branch checkout switch',
        // Opens the picker for the worktree in which the person is working, or for the project's
        // own folder if the path is null. The row is written out because its shortcut has the
        // `workspace` scope, which `inPane` can't give.
        run: () => store.openGitBranchPicker(id, { worktreePath }),
        keys: { command: 'openGitBranchPicker', scope: 'workspace' },
      },
      ...withRemote.map(inPane),
      ...checkoutRows(id, name, null, !!headSha),
    ]
  }
  // For a worktree, the label of its branch takes the place of the project's name in the texts, or
  // its path if there is no branch. No snapshot is passed for it, so it is taken to have commits,
  // and the rows for the last commit are listed without a check.
  return {
    listCommands,
    /** Commands for a worktree are listed without shortcuts, because the shortcuts act on the project's own folder. */
    listWorktreeCommands: (id, { branch, path }) =>
      checkoutRows(id, branch ? branchLabel(branch) : path, path, true).map(({ keys: _, ...row }) => ({
        ...row,
        key: `${row.key}-worktree`,
        at: branch ?? 'detached',
      })),
  }
}
