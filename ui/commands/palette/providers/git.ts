import type { GitRepoSnapshot } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { branchLabel, worktreeEnvId } from '@shared/project-envs.ts'
import { isBranchWithoutUpstream } from '@/model/git/branch-rows.ts'
import { inRepository } from '@/store/git/in-repository.ts'
import { findMeantWorktree } from '@/store/git/meant-worktree.ts'
import { openProjectCommitPane } from '@/store/git/open-project-commit-pane.ts'
import { canInitGitRepository } from '@/store/git/repository-init.ts'
import { useGitActions } from '@/store/git/useGitActions.ts'
import { useGitBranchActions } from '@/store/git/useGitBranchActions.ts'
import { computed } from 'vue'
import { computedEach } from '@/store/app/computed-each.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { resolveGitPaneProjectId } from '../../shortcuts/git-target.ts'
import { createShortcutTarget } from '../../shortcuts/shortcut-target.ts'
import { getPaletteProjectId } from '../../active-project.ts'
import { palette } from '../palette-store.ts'
import type { CommandPaletteItem, PaletteFieldKey, PaletteSource } from '../palette-item.ts'
import { type GitCommandRow, useGitCommandRows } from './repository-commands.ts'
import { buildPullRequestCreation } from './pull-requests.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { dispatchShortcutAction } from '../../shortcuts/dispatcher.ts'

interface GitItem extends Pick<
  CommandPaletteItem,
  'label' | 'description' | 'suffix' | 'kbds' | 'paneOpen' | 'prepare' | 'onSelect'
> {
  /** The last part of the item's id. */
  key: string
  icon: string
  onlyFor?: string
  fields?: Partial<Record<PaletteFieldKey, string | readonly string[]>>
}
const PANE_ROWS = ['commit-pane', 'commit-graph']
/** Stands for a repository that doesn't exist yet, isn't trusted or wasn't read. It has the commands that each one has. */
const UNKNOWN: GitRepoSnapshot = {
  summary: {
    branch: null,
    detached: true,
    headSha: null,
    upstream: null,
    ahead: 0,
    behind: 0,
    dirty: false,
    stagedCount: 0,
    unstagedCount: 0,
    operation: null,
    rootPath: '',
  },
  recentCommits: [],
}

function buildGitPaletteItem(
  { key, icon, fields, onlyFor, ...shown }: GitItem,
  project?: Project,
): CommandPaletteItem {
  return {
    ...shown,
    id: `git:${key}`,
    kind: 'git',
    icon: `i-lucide-${icon}`,
    search: {
      ...(project && { projectId: project.id }),
      onlyFor,
      fields: { ...(project && { project: project.name, cwd: project.path }), ...fields },
    },
  }
}

let isReading = false
/**
 * Loads git data for the items of the open palette. The repository's state and latest commits are always read, because a merge or
 * rebase may have begun or ended in a terminal; branches and worktrees only if they are unknown. Without a search term, the palette
 * shows git items of only two repositories, and only these are read: reading hundreds would keep the page busy for seconds. They
 * are read one by one, so that a git command doesn't have to wait for all of them.
 */
export async function readPaletteGit(store: Velmora): Promise<void> {
  if (isReading) return
  isReading = true
  const asked = new Set<string>()
  let opening = palette.key
  const inUse = () => getPaletteProjectId(store)
  const findNext = () => {
    // The palette may have been closed and opened again during the last read.
    if (opening !== palette.key) asked.clear()
    opening = palette.key
    const repositories = orderedProjects(store).flatMap(({ id }) => (store.getGitRepoSnapshot(id) ? id : []))
    return [inUse(), ...(palette.term.trim() ? repositories : repositories.slice(0, 1))].find(
      id => id && !asked.has(id) && store.getGitRepoSnapshot(id),
    )
  }
  for (let id = findNext(); id && palette.open; id = findNext()) {
    asked.add(id)
    // The active project's branches are read each time, because some may have been created or deleted in a terminal.
    const isInUse = id === inUse()
    await store.refreshGitProject(id, {
      includeBranches: isInUse || !store.getGitRepoSnapshot(id)?.branches,
      includeWorktrees: isInUse || !store.state.git.linkedWorktrees[id],
      silent: true,
    })
  }
  isReading = false
}

/** Builds the items of a project. The result is cached until the project's state changes. */
function createProjectItems({ store, kbds }: PaletteSource): (project: Project) => CommandPaletteItem[] {
  const { initRepository, pull, push } = useGitActions()
  const { checkoutBranch, deleteBranch } = useGitBranchActions()
  const { listCommands, listWorktreeCommands } = useGitCommandRows(store)
  const target = createShortcutTarget(store)
  // Shortcuts are only shown for the project on which they would act now.
  const workspace = computed(() => getPaletteProjectId(store))
  const gitPane = computed(() => resolveGitPaneProjectId(store, target))
  const worktreeOf = computedEach(({ id }: Project) => {
    const paneId = store.activePaneId.value
    return findMeantWorktree(store, id, paneId ? { tabId: store.state.activeTabId, paneId } : null)
  })
  const isMeant = (scope: 'workspace' | 'gitPane', id: string) =>
    (scope === 'workspace' ? workspace : gitPane).value === id

  function itemsOf(
    project: Project,
    { summary, recentCommits, branches: known = [] }: GitRepoSnapshot,
    rows: GitCommandRow[],
    worktreePath?: string,
  ) {
    const { id, name, path } = project
    const branch = summary.branch ?? ''
    const commands = rows.map(
      ({ at = branch, keys, key, names = [], path: file, purpose = '', run, words, ...shown }): GitItem => ({
        ...shown,
        key: key.includes(':') ? key : `${key}:${id}`,
        suffix: [name, at].filter(Boolean).join(' · '),
        paneOpen: PANE_ROWS.includes(key),
        ...(keys && isMeant(keys.scope, id) && { kbds: kbds(keys.command) }),
        fields: {
          label: [shown.label, ...names],
          // Several entries instead of one text. Otherwise, "commit shop" would be found as a phrase in some commands only, and
          // these would come first.
          context: [...purpose.split(' '), `git repository repo ${words}`, `${name} ${at}`],
          ...(file && { path: file }),
        },
        onSelect: () => inRepository(store, project, run),
      }),
    )
    const worktrees = store.getGitLinkedWorktrees(id).map((worktree): GitItem => {
      const whole = worktree.branch ?? worktree.path
      const label = branchLabel(whole)
      const title = `Worktree · ${name} · ${worktree.branch ? label : 'detached'}`
      return {
        key: `worktree:${id}:${worktree.path}`,
        label,
        description: `Open worktree for ${name}`,
        icon: 'split',
        suffix: name,
        paneOpen: true,
        fields: { path: worktree.path, context: `git worktree linked ${name} ${whole}` },
        onSelect: () => store.openGitWorktreePaneInDedicatedTab(id, path, worktree.path, title),
      }
    })
    const inWorktrees = store.getGitLinkedWorktrees(id).map(({ branch: taken }) => taken)
    const branches = known
      .filter(
        ({ current, kind, shortName }) => kind === 'local' && !current && !inWorktrees.includes(shortName),
      )
      .flatMap((other): GitItem[] => {
        const { name: ref, shortName } = other
        const rows: GitItem[] = [
          {
            key: `branch:${id}:${shortName}`,
            label: shortName,
            description: `Show what was committed on this branch`,
            icon: 'git-branch',
            suffix: name,
            paneOpen: true,
            fields: { context: `git branch commits history ${name}` },
            onSelect: () =>
              store.openGitCommitGraphPaneInDedicatedTab(id, path, `Git Tree · ${shortName}`, {
                branchMode: 'manual',
                branchRefs: [ref],
              }),
          },
          {
            key: `switch-branch:${id}:${shortName}`,
            label: `Switch to ${shortName}`,
            description: `Check this branch out in ${name}`,
            icon: 'git-branch',
            suffix: name,
            // Without one of these words, the branch isn't offered here: people who type its name mostly want to look at the
            // branch, and switching changes files.
            onlyFor: 'switch checkout check',
            fields: { label: `Switch branch (${shortName})`, context: `git checkout ${shortName} ${name}` },
            onSelect: () => checkoutBranch(id, other, worktreePath),
          },
          {
            key: `delete-branch:${id}:${shortName}`,
            label: `Delete ${shortName}…`,
            description: `Delete this branch of ${name}`,
            icon: 'trash-2',
            suffix: name,
            onlyFor: 'delete remove',
            fields: { label: `Delete branch (${shortName})`, context: `git remove ${shortName} ${name}` },
            onSelect: () => deleteBranch(id, other),
          },
          {
            key: `merge-branch:${id}:${shortName}`,
            label: `Merge ${shortName}…`,
            description: `Merge it into ${branch}`,
            icon: 'git-merge',
            suffix: name,
            onlyFor: 'merge',
            fields: { label: `Merge (${shortName})`, context: `git merge into ${shortName} ${name}` },
            onSelect: () => store.openGitBranchPicker(id, { mode: 'merge', term: shortName }),
          },
        ]
        return branch ? rows : rows.slice(0, 3)
      })
    const commits = recentCommits.map(({ sha, shortSha, subject, author }): GitItem => ({
      key: `commit-diff:${id}:${sha}`,
      label: subject,
      description: `Open commit diff for ${shortSha} by ${author}`,
      icon: 'git-commit-vertical',
      suffix: `${name} · ${shortSha}`,
      paneOpen: true,
      // Without one of these words, commits aren't found. Otherwise, old commits would come before current work with the same
      // name.
      onlyFor: `commit diff history ${sha} sha${sha} fullsha${sha} ${author.toLowerCase()}`,
      fields: {
        description: author,
        suffix: name,
        path: `sha${shortSha} fullsha${sha}`,
        context: ['git diff history commit', `${name} ${subject} ${author}`],
      },
      onSelect: () =>
        store.openGitCommitDiffPaneInDedicatedTab(id, path, `Commit · ${name} · ${shortSha}`, sha),
    }))
    return [...commands, ...worktrees, ...branches, ...commits]
  }

  return computedEach(project => {
    const { id, name, path } = project
    const found = store.getGitRepoSnapshot(id)
    const init: GitItem = {
      key: `init:${id}`,
      label: 'Initialize git repository',
      description: `Set up Git in ${name}`,
      icon: 'git-branch',
      suffix: name,
      fields: { context: `git init initialize repository ${name}` },
      onSelect: () => initRepository(id),
    }
    const first = canInitGitRepository(store.state, id) ? [buildGitPaletteItem(init, project)] : []
    if (!found && !isMeant('workspace', id)) return first
    const snapshot = found ?? UNKNOWN
    // The commands act on the worktree of the active pane, as their shortcuts do.
    const worktree = worktreeOf(project)
    const cwd = worktree?.path ?? path
    const at = worktree?.branch ?? undefined
    const branch = snapshot.branches?.find(one => one.kind === 'local' && one.shortName === at)
    // If an agent has created the branch and it isn't on a remote yet, publishing it comes after the project's own branch.
    const isPrivate = !!worktree?.appManaged && (!branch || isBranchWithoutUpstream(branch))
    const ofWorktree: GitCommandRow[] = at
      ? [
          {
            key: 'push-worktree',
            label: 'Push repository',
            description: isPrivate
              ? `Publish ${at}, which no remote has yet`
              : `Push local commits from ${at}`,
            icon: 'upload',
            words: 'git push remote upload',
            at,
            run: () => push(id, { worktreePath: cwd }),
          },
          {
            key: 'pull-worktree',
            label: 'Pull repository',
            description: `Pull remote changes into ${at}`,
            icon: 'download',
            words: 'git pull remote download',
            at,
            run: () => pull(id, { worktreePath: cwd }),
          },
        ]
      : []
    const pane: GitCommandRow = {
      key: 'commit-pane',
      label: 'Open commit pane',
      description: `Stage and commit changes in ${name}`,
      icon: 'git-commit-vertical',
      words: '',
      purpose: 'create make new stage diff',
      names: ['Changes'],
      at,
      prepare: () => found && store.prepareGitChanges(id, cwd),
      keys: { command: 'openGitCommitPane', scope: 'workspace' },
      run: () => openProjectCommitPane(store, project, worktree ? worktreeEnvId(cwd) : undefined),
    }
    const own = listCommands(project, snapshot, worktree?.path ?? null)
    const remote = isPrivate ? [...own, ...ofWorktree] : [...ofWorktree, ...own]
    // Commands for the worktree of the active pane come before those for the project's own folder.
    const rows = [pane, ...(worktree ? listWorktreeCommands(id, worktree) : []), ...remote]
    const items = itemsOf(project, snapshot, rows, worktree?.path)
    return [...first, ...items.map(item => buildGitPaletteItem(item, project))]
  })
}

const known = new WeakMap<PaletteSource, ReturnType<typeof createProjectItems>>()
export function buildGitItems(source: PaletteSource): CommandPaletteItem[] {
  const { kbds, store } = source
  const itemsOf = known.get(source) ?? createProjectItems(source)
  known.set(source, itemsOf)
  const panel: GitItem = {
    key: 'open-panel',
    label: 'Open Git panel',
    description: 'Switch the project explorer to the Git panel',
    icon: 'git-branch',
    kbds: kbds('focusExplorerGitTree'),
    onSelect: () => dispatchShortcutAction('focusExplorerGitTree'),
  }
  const pullRequests: GitItem = {
    key: 'open-pull-requests-panel',
    label: 'Open Pull requests panel',
    description: 'Switch the project explorer to the Pull requests panel',
    icon: 'git-pull-request',
    kbds: kbds('focusExplorerPullRequestsTree'),
    fields: { context: ['review', 'git pull requests pr github explorer panel'] },
    onSelect: () => dispatchShortcutAction('focusExplorerPullRequestsTree'),
  }
  const clone: GitItem = {
    key: 'clone-repository',
    label: 'Clone repository…',
    description: 'Clone a repository from your accounts or a URL',
    icon: 'git-fork',
    fields: { context: 'git Clone repository… url project add download' },
    onSelect: () => store.openAddProject('clone'),
  }
  // For the active project, the command is already listed before all others, so it is left out here.
  const twin = `git:create-pull-request:${getPaletteProjectId(store)}`
  const ofProjects = orderedProjects(store)
    .flatMap(itemsOf)
    .filter(({ id }) => id !== twin)
  return [
    ...[panel, pullRequests, clone].map(item => buildGitPaletteItem(item)),
    ...buildPullRequestCreation(source),
    ...ofProjects,
  ]
}
