/*
 * Tests the rows of the git tree and the texts and actions derived from a repository's summary.
 * The build helper makes a snapshot of one project and prints the resulting tree as indented
 * lines, so a test can compare a whole tree at once. One test prints ids instead of labels, to
 * compare them with the ids that other code computes for the same branches.
 */
import type { GitBranch, GitLogCommit, GitRepoSummary } from '@shared/contract/git.ts'
import { describe, expect, it } from 'vitest'
import { branchGitTreeBinding } from '../git/git-pane-bindings.ts'
import { buildGitTreeItems, describeGitSummary, gitRemoteActionOf, type GitTreeItem } from './git-tree.ts'
import { explorerRowForBinding } from './row-refs.ts'

const summary: GitRepoSummary = {
  branch: 'main',
  detached: false,
  headSha: 'c0ffee1234',
  upstream: null,
  ahead: 0,
  behind: 0,
  dirty: false,
  stagedCount: 0,
  unstagedCount: 0,
  operation: null,
  rootPath: '/shop',
}
/**
 * The full name follows from the kind: a remote origin/a becomes refs/remotes/origin/a, from which
 * the row id takes the remote's name. Fields in `more` come last and override the defaults.
 */
const branch = (shortName: string, more: Partial<GitBranch> = {}): GitBranch => ({
  name: `refs/${more.kind === 'remote' ? 'remotes' : 'heads'}/${shortName}`,
  shortName,
  kind: 'local',
  current: false,
  upstream: null,
  gone: false,
  ahead: 0,
  behind: 0,
  updatedAt: '',
  shortSha: '',
  subject: '',
  author: '',
  ...more,
})
/**
 * Without a name, the remote field is left out. The first test expects such a branch, fork/main,
 * in the group fork all the same.
 */
const remote = (shortName: string, name?: string) =>
  branch(shortName, { kind: 'remote', ...(name && { remote: name }) })

const project = { id: 'p', name: 'shop', path: '/shop', scriptGroups: [] }
function build(
  branches: GitBranch[] | undefined,
  options: Partial<Parameters<typeof buildGitTreeItems>[1]> = {},
  lineOf: (item: GitTreeItem) => string = ({ label }) => label,
): string[] {
  // Undefined branches stand for a repository that hasn't been read, so there are no commits
  // either. As the summary has a headSha, the commits group then counts as unread and gets no
  // "Show more commits" row.
  const recentCommits = branches ? [{ sha: 'c0ffee', subject: 'Begin' } as GitLogCommit] : []
  const snapshot = { summary, recentCommits, ...(branches && { branches }) }
  const items = buildGitTreeItems([{ project, snapshot, worktrees: [] }], {
    limit: 2,
    commitDefaultVisibleItems: 2,
    expandedListIds: [],
    showCommitGraphListAction: true,
    inSpace: false,
    ...options,
  })
  const lines = (list: readonly GitTreeItem[], indent = ''): string[] =>
    list.flatMap(item => [
      indent + lineOf(item),
      ...lines((item.children ?? []) as GitTreeItem[], `${indent}  `),
    ])
  return lines(items)
}

describe('buildGitTreeItems', () => {
  it('puts the current branch first, then the latest, and limits each list separately', () => {
    const branches = [
      branch('old', { updatedAt: '2020-01-01T00:00:00Z' }),
      remote('upstream/main', 'upstream'),
      branch('new', { updatedAt: '2024-01-01T00:00:00Z' }),
      branch('main', { current: true }),
      remote('fork/main'),
      ...['a', 'b', 'c'].map(name => remote(`origin/${name}`)),
    ]
    // With a limit of 2, three local branches leave one behind the toggle, and so do the three of
    // origin. The remotes come in another order than they were passed in.
    expect(build(branches)).toEqual([
      'shop',
      '  Worktrees',
      '  Branches',
      '    main',
      '    new',
      '    Show 1 more',
      '    origin',
      '      origin/a',
      '      origin/b',
      '      Show 1 more',
      '    fork',
      '      fork/main',
      '    upstream',
      '      upstream/main',
      '  Commits',
      '    Begin',
      '    Show more commits',
    ])
    // The slice skips the rows for the project, the worktrees and the branches heading. Only the
    // local list is expanded here, by its own id.
    expect(build(branches, { expandedListIds: ['p:branches'] }).slice(3, 7)).toEqual([
      '    main',
      '    new',
      '    old',
      '    Show less',
    ])
  })
  it('has no project row in a space, no branches before they are read, and at least one afterwards', () => {
    expect(build(undefined, { inSpace: true })).toEqual(['Worktrees', 'Branches', 'Commits'])
    // The limit of 0 is raised to 1, so one of the two branches is shown and one is left.
    expect(build([branch('a'), branch('b')], { limit: 0 })).toContain('    Show 1 more')
  })
  it('uses the row ids that explorerRowForBinding returns for a branch', () => {
    const branches = [branch('fix/a'), remote('origin/fix/a')]
    // The ids are printed with the indentation of their level, which has to be trimmed before
    // comparing.
    const ids = build(branches, {}, ({ id }) => id).map(id => id.trim())
    for (const shown of branches)
      expect(ids).toContain(explorerRowForBinding(branchGitTreeBinding(project, shown))!.rowId)
  })
})

// The action is asked for without an upstream field, so the counts decide. An upstream of null
// would give Fetch in each case.
it.each([
  { ahead: 2, behind: 0, text: '↑2', hint: '2 ahead', label: 'Push' },
  { ahead: 0, behind: 1, text: '↓1', hint: '1 behind', label: 'Pull' },
  { ahead: 1, behind: 3, text: '↑1\u00A0↓3', hint: '1 ahead, 3 behind', label: 'Sync repository' },
  { ahead: 0, behind: 0, text: '', hint: '', label: 'Fetch' },
])('offers $label if $ahead ahead and $behind behind', ({ ahead, behind, text, hint, label }) => {
  expect(describeGitSummary({ ...summary, ahead, behind }).tracking).toEqual({ text, hint })
  expect(gitRemoteActionOf({ ahead, behind }).label).toBe(label)
})
it('shows the commit on a detached HEAD', () => {
  expect(describeGitSummary({ ...summary, branch: null, detached: true }).head).toEqual({
    text: 'c0ffee1',
    hint: 'Detached HEAD at c0ffee1',
  })
})
