/*
 * Assembles the git part of the store: it creates the modules of this folder, hands them the
 * pieces they share, and merges their methods into one set of operations. The modules are built in
 * order of dependence. The context comes first, then the reads, then the mutations, which refresh
 * through those reads after a command, and then the modules that send commands through the
 * mutations. Beside the operations, the area returns handlers for backend events, the loading
 * steps, and a reaction to changes of a project.
 */
import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { ProjectsSlice } from '../workspace/projects/projects-slice.ts'
import type { AddProjectSlice } from '../onboarding/add-project-slice.ts'
import type { TabOperations } from '../workspace/tabs/tab-operations.ts'
import type { PendingProjects } from '../workspace/tabs/pending-projects.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { ProjectEnvs } from '../workspace/base/project-envs.ts'
import type { EnvSwitching } from '../workspace/projects/env-switching.ts'
import type { ProjectSpacesSlice } from '../explorer/project-spaces-slice.ts'
import type { ProjectSetupSlice } from '../workspace/projects/project-setup.ts'
import { createGitBranchPicker, type GitBranchPicker } from './branch-picker.ts'
import { createGitBranchOperations, type GitBranchOperations } from './branches.ts'
import { createGitCommitMessages, type GitCommitMessages } from './commit-messages.ts'
import { createGitCommits, type GitCommits } from './commits.ts'
import { createSharedCommitMessages } from './shared-commit-messages.ts'
import { createGitConflictSlot, type GitConflictSlot } from './conflict-slot.ts'
import { createGitDialogSlots, type GitDialogOperations } from './dialog-slots.ts'
import { createGitDiffReads, type GitDiffReads } from './diffs.ts'
import { createGitHistoryReads, type GitHistoryReads } from './file-history.ts'
import { createLinkedWorktrees, type LinkedWorktrees } from './linked-worktrees.ts'
import { createGitMutations } from './git-mutations.ts'
import { createGitStoreContext } from './git-store-context.ts'
import { createGitOperationControls, type GitOperationControls } from './operation-controls.ts'
import { createGitRemoteCommands, type GitRemoteCommands } from './remote-commands.ts'
import { createRepositoryClone, type RepositoryClone } from './repository-clone.ts'
import { createGitInit, type GitInit, readUntrusted } from './repository-init.ts'
import { createGitStart, createRepositoryReads, type RepositoryReads } from './repository-reads.ts'
import { createGitStaging, type GitStaging } from './staging.ts'
import { createGitStashesAndTags, type GitStashesAndTags } from './stashes-and-tags.ts'
import { createWorktreeEnvsSlice, type WorktreeEnvsSlice } from './worktree-envs.ts'
import { handleGitWorktreeChanged, rewatchGitWorktrees } from './worktree-watch.ts'

/**
 * Adds no members of its own. A new module's methods become visible to users of the store when its
 * interface is listed here and its result is spread into `operations` below.
 */
export interface GitOperations
  extends
    WorktreeEnvsSlice,
    RepositoryReads,
    GitDiffReads,
    GitHistoryReads,
    GitStaging,
    GitCommits,
    GitCommitMessages,
    GitBranchOperations,
    GitBranchPicker,
    GitDialogOperations,
    GitRemoteCommands,
    GitStashesAndTags,
    GitOperationControls,
    GitConflictSlot,
    LinkedWorktrees,
    RepositoryClone,
    GitInit {}

/**
 * `store` lists only the methods of other areas that the git modules need. A module that needs
 * another one requires a further `Pick` here, which keeps the dependence on other areas visible in
 * the type.
 */
export function createGitArea(
  state: AppState,
  store: Pick<ProjectsSlice, 'addProjectPaths'> &
    Pick<AddProjectSlice, 'closeAddProject'> &
    Pick<TabOperations, 'closeDeletedGitWorktreeTabs'> &
    Pick<PendingProjects, 'createPendingProject' | 'discardPendingProject' | 'resolvePendingProject'> &
    Pick<ProjectResolvers, 'getProjectById'> &
    Pick<ProjectEnvs, 'getProjectEnvs'> &
    Pick<EnvSwitching, 'leaveRemovedEnvs'> &
    Pick<ProjectSetupSlice, 'queueProjectSetupPrompt'> &
    Pick<ProjectSpacesSlice, 'isAtWorkInAll' | 'tellNewProjects'>,
): StoreArea<GitOperations> {
  // `publishLinkedWorktrees` is split off, so it doesn't become an operation of the store. It is
  // passed on to the repository reads and the linked worktrees instead.
  const { publishLinkedWorktrees, ...worktrees } = createWorktreeEnvsSlice(state, store)
  const context = createGitStoreContext(state, store)
  const reads = createRepositoryReads(context, publishLinkedWorktrees)
  // One instance serves the branches, commits, stashes, operation controls and remote commands, so
  // their commands can share the same way of sending, reporting and refreshing.
  const mutations = createGitMutations(context, reads)
  const branches = createGitBranchOperations(context, mutations)
  // Kept in a variable because the remote commands get this same picker, whose methods are also
  // spread into the operations.
  const picker = createGitBranchPicker(context)
  const commits = createGitCommits(context, reads, mutations)
  const stashesAndTags = createGitStashesAndTags(context, mutations)
  const controls = createGitOperationControls(context, reads, mutations)
  // Not part of the operations: it only hears the draft event and takes part in loading.
  const messages = createSharedCommitMessages(state)
  // The operations are spread into one object, so if two modules had a method of the same name,
  // the later one would silently replace the earlier.
  return {
    operations: {
      ...worktrees,
      ...reads,
      ...createGitDiffReads(context),
      ...createGitHistoryReads(context),
      ...createGitStaging(context, reads),
      ...commits,
      ...createGitCommitMessages(context),
      ...branches,
      ...picker,
      ...createGitRemoteCommands(context, reads, mutations, picker),
      ...stashesAndTags,
      ...controls,
      ...createGitDialogSlots(context, { ...reads, ...controls, ...stashesAndTags }),
      ...createGitConflictSlot(context, reads),
      ...createLinkedWorktrees(context, reads, publishLinkedWorktrees, {
        // The method is looked up on `store` at each call, not when the area is created, so it may
        // be added to `store` or replaced after this point.
        closeDeletedGitWorktreeTabs: (...asked) => store.closeDeletedGitWorktreeTabs(...asked),
      }),
      ...createGitInit(reads),
      ...createRepositoryClone(state, store),
    },
    events: {
      'git:worktree-changed': handleGitWorktreeChanged,
      'git:commit-message-draft': messages.hear,
      'git:trust-questions': () => readUntrusted(state, reads),
    },
    loads: {
      declare: [() => rewatchGitWorktrees({ refresh: false })],
      load: [worktrees.loadUsedEnvs, messages.load],
      refresh: [createGitStart(reads, context)],
    },
    // A removed project is forgotten and nothing is read for it. A relocated one is refreshed as
    // after a git command, including its worktree. Any other kind refreshes the project, but asks
    // for the worktree only if the kind is `scanned`.
    followProject({ kind, projectId }) {
      if (kind === 'removed') return reads.forgetGitProject(projectId)
      if (kind === 'relocated') return reads.refreshGitStatusAfterMutation(projectId, { withWorktree: true })
      return reads.refreshGitProject(projectId, { withWorktree: kind === 'scanned' })
    },
  }
}
