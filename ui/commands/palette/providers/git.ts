import type { GitRepoSnapshot } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { describeGitOperation, isGitSequenceOperation } from '@/model/git/operation-texts.ts'
import { canInitGitRepository } from '@/store/git/repository-init.ts'
import { useGitActions } from '@/store/git/useGitActions.ts'
import { useGitCommitActions } from '@/store/git/useGitCommitActions.ts'
import type { CommandPaletteItem, PaletteSource } from '../palette-item.ts'
import { listPaletteProjects } from './projects.ts'

interface GitItem extends Pick<CommandPaletteItem, 'label' | 'description' | 'suffix' | 'kbds' | 'paneOpen'> {
  /** The first word is the item's own, the project's id follows. */
  key: string
  icon: string
  /** Further words under which it is found. */
  context?: string
  onSelect: () => unknown
}

/** What can be done with the repositories of all projects. */
export function buildGitItems({ store, kbds }: PaletteSource): CommandPaletteItem[] {
  const actions = useGitActions()
  const operations = useGitCommitActions()

  const pickFor = (mode: 'merge' | 'rebase' | 'compare') => (id: string) =>
    store.openGitBranchPicker(id, { mode })
  const pathFor = (mode: 'history' | 'blame') => (id: string) => store.openGitPathPalette(id, mode)
  function openGraph(id: string): unknown {
    const { name, path } = store.getProjectById(id)!
    return store.openGitCommitGraphPaneInDedicatedTab(id, path, `Git Tree · ${name}`)
  }

  function listOf(project: Project, snapshot: GitRepoSnapshot): GitItem[] {
    const { id, name, path } = project
    const { operation, rootPath } = snapshot.summary
    const steps = (['continue', 'skip', 'abort'] as const).filter(
      step => operation && (step !== 'skip' || isGitSequenceOperation(operation)),
    )
    const icons = { continue: 'play', skip: 'skip-forward', abort: 'x' }
    const titles = { continue: 'Continue: ', skip: 'Skip step: ', abort: 'Abort: ' }
    const command = (
      key: string,
      label: string,
      description: string,
      icon: string,
      run: (id: string) => unknown,
    ) => ({
      key,
      label,
      description,
      icon,
      suffix: name,
      context: `git ${key.replace('-', ' ')} remote commit ${name}`,
      onSelect: () => run(id),
    })
    return [
      {
        key: 'commit-pane',
        label: 'Open commit pane',
        description: `Stage and commit changes in ${name}`,
        icon: 'git-commit-vertical',
        suffix: name,
        kbds: kbds('openGitCommitPane'),
        paneOpen: true,
        onSelect: () => store.openGitCommitPaneInDedicatedTab(id, path, `Git · ${name}`),
      },
      ...steps.map(step => ({
        key: `operation-${step}`,
        label: `${titles[step]}${describeGitOperation(operation!)}`,
        icon: icons[step],
        suffix: name,
        onSelect: () => operations[`${step}Operation`](id, rootPath),
      })),
      ...(
        [
          ['commit-graph', 'Open commit tree', `Browse commit history for ${name}`, 'git-graph', openGraph],
          [
            'branch-picker',
            'Open branch picker',
            `Switch branches in ${name}`,
            'split',
            store.openGitBranchPicker,
          ],
          ['merge-branch', 'Merge branch…', `Merge another branch in ${name}`, 'git-merge', pickFor('merge')],
          [
            'rebase-branch',
            'Rebase onto…',
            'Replay the branch on top of another one',
            'git-pull-request-arrow',
            pickFor('rebase'),
          ],
          [
            'compare-branch',
            'Compare branch…',
            'Diff another branch against the current one',
            'git-compare',
            pickFor('compare'),
          ],
          [
            'file-history',
            'File history…',
            `Commits that touched one file in ${name}`,
            'history',
            pathFor('history'),
          ],
          [
            'blame-file',
            'Blame file…',
            `Who wrote each line of one file in ${name}`,
            'user-search',
            pathFor('blame'),
          ],
          [
            'stashes',
            'Manage stashes…',
            `Apply or drop stashes of ${name}`,
            'layers',
            store.openGitStashPalette,
          ],
        ] as const
      ).map(([key, label, description, icon, run]) => command(key, label, description, icon, run)),
      command('sync', 'Sync repository', `Pull then push ${name}`, 'refresh-cw', actions.sync),
      command('pull', 'Pull repository', `Pull remote changes into ${name}`, 'download', actions.pull),
      command(
        'pull-rebase',
        'Pull repository (rebase)',
        `Pull remote changes into ${name} with --rebase`,
        'git-pull-request-arrow',
        actions.pullWithRebase,
      ),
      command('push', 'Push repository', `Push local commits from ${name}`, 'upload', actions.push),
      command('fetch', 'Fetch repository', `Fetch remotes for ${name}`, 'download', actions.fetch),
      ...snapshot.recentCommits.map(({ sha, shortSha, subject, author }) => ({
        key: `commit-diff:${id}:${sha}`,
        label: subject,
        description: `Open commit diff for ${shortSha} by ${author}`,
        icon: 'git-commit-vertical',
        suffix: `${name} · ${shortSha}`,
        paneOpen: true,
        context: 'git commit diff history',
        onSelect: () =>
          store.openGitCommitDiffPaneInDedicatedTab(id, path, `Commit · ${name} · ${shortSha}`, sha),
      })),
    ]
  }
  const projects = listPaletteProjects(store)
  return projects.flatMap(project => {
    const snapshot = store.getGitRepoSnapshot(project.id)
    const init: GitItem = {
      key: 'init',
      label: 'Initialize git repository',
      description: `Set up Git in ${project.name}`,
      icon: 'git-branch',
      suffix: project.name,
      onSelect: () => actions.initRepository(project.id),
    }
    const own = snapshot
      ? listOf(project, snapshot)
      : canInitGitRepository(store.state, project.id)
        ? [init]
        : []
    return own.map(({ key, icon, context, ...shown }): CommandPaletteItem => ({
      ...shown,
      id: key.includes(':') ? `git:${key}` : `git:${key}:${project.id}`,
      kind: 'git',
      icon: `i-lucide-${icon}`,
      search: { projectId: project.id, fields: { context } },
    }))
  })
}
