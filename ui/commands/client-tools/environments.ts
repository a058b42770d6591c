/*
 * Lets an assistant inspect, create, rename, assign, switch, merge and delete the environments of
 * a project, which are its local checkout and its git worktrees. Lookups by id refresh the
 * project's environments first, and changes to an existing worktree also pass the check that the
 * application created it. Deleting and merging take two steps: the question stores a text for the
 * state that the person sees, and the handler computes it again and stops if it differs. The
 * runner and the backend do the actual work.
 */
import type { Project } from '@shared/contract/workspace.ts'
import { isLocalEnvId, LOCAL_ENV_ID, worktreeEnvId } from '@shared/project-envs.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { type Fields, textOf } from '@/model/ai/tool-values.ts'
import { confirmationDetails, withTechnicalInput } from '@/model/assistant/client-tool.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { WorktreeEnv } from '@/store/workspace/base/project-envs.ts'
import type { ClientToolContext, ToolAction } from '@/store/assistant/client-tool-context.ts'
import { findProject, requireText } from './shared.ts'

/**
 * The environment travels with its project because the calls on the runner and the backend need
 * the project's id or path as well.
 */
interface Place {
  project: Project
  env: WorktreeEnv
}
/**
 * A place whose worktree is known to exist, so that code which changes it needs no further null
 * check.
 */
interface Worktree extends Place {
  worktree: NonNullable<WorktreeEnv['worktree']>
}

async function listEnvs(runner: Velmora, input: Fields): Promise<{ project: Project; envs: WorktreeEnv[] }> {
  const project = findProject(runner, input)
  // Must finish before the next line, which reads the environments from the runner. Otherwise a
  // worktree made or removed outside could be missed.
  await runner.refreshProjectEnvs(project.id)
  return { project, envs: runner.getProjectEnvs(project.id) }
}
/**
 * The key names the input field that holds the id, as set_task_env has it in "env". It is also the
 * field named if the id is missing.
 */
async function findEnv(runner: Velmora, input: Fields, key = 'env_id'): Promise<Place> {
  const { envs, project } = await listEnvs(runner, input)
  const id = requireText(input, key)
  const env = envs.find(known => known.id === id)
  if (!env) throw new Error(`Unknown environment: ${id}. Call list_envs first.`)
  return { project, env }
}
/** Finds the worktree that an agent wants to change. Only worktrees created by Orvo are allowed, not those of the person. */
async function findOwnWorktree(runner: Velmora, input: Fields): Promise<Worktree> {
  const { env, project } = await findEnv(runner, input)
  const { worktree } = env
  // Refuses an environment without a worktree too, as the optional chain then gives undefined.
  if (!worktree?.appManaged)
    throw new Error('This environment was not created by Orvo. The person can change it in the application.')
  return { project, env, worktree }
}

const runningIn = ({ state }: Velmora, { id }: WorktreeEnv) =>
  Object.values(state.paneStatuses).filter(
    ({ displayStatus, key }) => displayStatus === 'running' && key.endsWith(`@env:${id}`),
  ).length
/**
 * Reads only what the runner holds at the moment and refreshes nothing, so callers look the
 * environment up first.
 */
function toRecord(runner: Velmora, env: WorktreeEnv): Fields {
  const { aiThreadSummaries, git, tasks } = runner.state
  const checkout = git.checkouts[env.projectId]
  // A worktree is described by its own data, and the project's checkout stands in only if there is
  // no worktree. With neither of them, branch and dirty are null, which means unknown and not
  // clean.
  const { branch, dirty } = env.worktree ?? checkout ?? {}
  // The folder has to be the same text as the root path. A thread working in a subfolder isn't
  // listed.
  const here = Object.values(aiThreadSummaries).filter(({ cwd }) => cwd === env.rootPath)
  return {
    envId: env.id,
    label: env.label,
    path: env.rootPath,
    branch: branch ?? null,
    dirty: dirty ?? null,
    createdByOrvo: env.worktree?.appManaged ?? false,
    targetBranch: env.worktree?.targetBranch ?? null,
    pullRequest: env.worktree?.pullRequest ?? null,
    threads: here.map(({ busy, threadId, title }) => ({ threadId, title, busy })),
    tasks: Object.values(tasks.byProject[env.projectId]?.byId ?? {})
      .filter(({ envId }) => envId === env.id)
      .map(({ number, title }) => ({ number, title })),
    runningTerminals: runningIn(runner, env),
  }
}

/** Describes what would be lost if the worktree was deleted. Null if nothing would be lost. */
async function findLoss(runner: Velmora, { env, project, worktree }: Worktree): Promise<string | null> {
  // Comes first because it needs no backend call, and a running terminal is reason enough to
  // answer at once.
  if (runningIn(runner, env)) return 'Something still runs in its terminals.'
  const request = { projectCwd: project.path, worktreePath: worktree.path }
  const question = await invokeBackend('get_git_worktree_delete_confirmation', request)
  // The text ends up in an error or a report, where nothing is being deleted, so the closing
  // warning is cut. "Two files are lost. This cannot be undone." becomes "Two files are lost." If
  // the backend has no question, nothing would be lost.
  return question?.description.replace(/ ?This cannot be undone\.$/, '') ?? null
}
async function findMerge(runner: Velmora, { project, worktree }: Worktree) {
  // A worktree without a recorded target goes into the branch that the project has checked out
  // now. That branch can change between question and merge, which is why the target is part of
  // mergeState.
  const targetBranch = worktree.targetBranch ?? runner.state.git.checkouts[project.id]?.branch
  if (!targetBranch) throw new Error('This environment has no branch into which it could be merged.')
  const request = { projectCwd: project.path, worktreePath: worktree.path, targetBranch }
  return { targetBranch, ...(await invokeBackend('get_git_worktree_merge_preview', request)) }
}
/**
 * Keeps the question short: 12 files give ten paths and "and 2 more", while for 10 files the last
 * entry is false and is filtered out.
 */
const fileList = (files: readonly { path: string }[]) =>
  [...files.slice(0, 10).map(({ path }) => path), files.length > 10 && `and ${files.length - 10} more`]
    .filter(Boolean)
    .join('\n')

/**
 * Returns a text that changes with anything that the question about a merge shows. The merge is refused if it has changed since.
 */
const mergeState = ({ commits, files, targetBranch }: Awaited<ReturnType<typeof findMerge>>) =>
  JSON.stringify([
    targetBranch,
    commits.map(({ subject }) => subject),
    files.map(({ additions, deletions, kind, path }) => [path, kind, additions, deletions]),
  ])
function checkAgreed({ confirmation }: ClientToolContext, state: string): void {
  // A call without a confirmation has undefined here, which equals no state text, so it is refused
  // as well.
  if (confirmation?.precondition?.state !== state)
    throw new Error(
      'The environment changed while the person was asked, and nothing was done. Call get_env first.',
    )
}
function switchPane(runner: Velmora, { env, project }: Place, tabId: string, paneId: string): void {
  // Callers must have made sure that there is an active tab, and tabId must be its id, since the
  // panes are looked up in the active tab.
  const tab = runner.activeTab.value!
  const pane = listLayoutPanes(tab.root).find(({ id }) => id === paneId)
  if (!pane) throw new Error(`Pane ${paneId} is not in the active tab.`)
  if (pane.binding?.kind === 'ai')
    throw new Error('AI panes cannot be pinned: each AI thread tab runs in its own environment.')
  // A pin is set only if the pane should differ from its tab. If the tab is in that environment
  // already, null is passed in place of an id.
  const isOfTab = runner.getActiveEnvId(tabId, project.id) === env.id
  runner.pinPaneEnv(tabId, paneId, isOfTab ? null : env.id)
}

/**
 * Creates the question before a new worktree. Git runs the project's hooks then, so an agent that has to ask for commands has to
 * ask for this, too.
 */
const askForWorktree = (input: Fields, { mayRun, runner }: ClientToolContext) =>
  mayRun
    ? null
    : withTechnicalInput(
        {
          title: `Create an environment in "${findProject(runner, input).name}"?`,
          summary: 'It is a new git worktree. If the project has hooks for that, Git runs them.',
          details: [],
        },
        input,
      )

/**
 * Question and handler are separate calls with time between them, so handlers look up project,
 * environment and worktree again and take nothing but the confirmation from before.
 */
export const environmentTools = {
  list_envs: {
    async handler(input, { runner }) {
      const { envs, project } = await listEnvs(runner, input)
      return { projectId: project.id, envs: envs.map(env => toRecord(runner, env)) }
    },
  },
  get_env: {
    async handler(input, { runner }) {
      const { env, project } = await findEnv(runner, input)
      const { worktree } = env
      // Without a worktree there is nothing to merge or delete, so the fields about that are
      // absent here, not null.
      if (!worktree) return { env: toRecord(runner, env) }
      const place = { project, env, worktree }
      // A failed merge preview, for example for want of a target branch, must not hide the rest.
      // It gives null for unmergedCommits, whereas an empty list means that there are none. A
      // failure of findLoss does fail the call, as null would claim that deleting loses nothing.
      const [merge, deletingLoses] = await Promise.all([
        findMerge(runner, place).catch(() => null),
        findLoss(runner, place),
      ])
      return {
        env: {
          ...toRecord(runner, env),
          unmergedCommits:
            merge?.commits.map(({ shortSha, subject }) => ({ sha: shortSha, subject })) ?? null,
          deletingLoses,
        },
      }
    },
  },
  create_env: {
    describeConfirmation: askForWorktree,
    async handler(input, { isWanted, runner }) {
      const { id: projectId } = findProject(runner, input)
      const targetBranch = textOf(input.base_branch) || null
      const envId = await runner.createEnvWorktree(projectId, textOf(input.name), { targetBranch })
      if (!envId)
        throw new Error(
          'The environment could not be created: it was cancelled at the low-disk prompt or git failed (the app log has the reason).',
        )
      // Read after the worktree exists, because the person may have changed tabs during the wait.
      const tabId = runner.activeTab.value?.id
      // Only a real true switches, not the text "true". Whether the call is still wanted is asked
      // this late because creating takes time.
      if (input.switch_tab === true && tabId && isWanted()) runner.setActiveEnv(tabId, projectId, envId)
      // Looks at where the tab is now and not at what was asked for, so the answer is false if no
      // switch took place.
      const switchedTab = !!tabId && runner.getActiveEnvId(tabId, projectId) === envId
      return { created: { projectId, envId, switchedTab } }
    },
  },
  rename_env: {
    async handler(input, { runner }) {
      // The path comes from the worktree found here and never from the input, so the ownership
      // check covers exactly what is renamed.
      const { project, worktree } = await findOwnWorktree(runner, input)
      const name = requireText(input, 'name')
      if (!(await runner.renameEnvWorktree(project.id, worktree.path, name)))
        throw new Error('The environment could not be renamed.')
      return { renamed: { projectId: project.id, name } }
    },
  },
  switch_env: {
    async handler(input, { runner }) {
      // Uses findEnv without the ownership check, since switching leaves the worktree itself as it
      // is. The person's own worktrees and the local checkout can be chosen, too.
      const place = await findEnv(runner, input)
      const tabId = runner.activeTab.value?.id
      if (!tabId) throw new Error('There is no active workspace tab to switch.')
      const { env, project } = place
      const paneId = textOf(input.pane_id) || null
      // With a pane_id only that pane moves and the tab stays in its environment.
      if (paneId) switchPane(runner, place, tabId, paneId)
      else {
        runner.setActiveEnv(tabId, project.id, env.id)
        // Reads the environment back, so that a switch that had no effect isn't reported as done.
        if (runner.getActiveEnvId(tabId, project.id) !== env.id)
          throw new Error('The tab did not switch to that environment.')
      }
      return { switched: { projectId: project.id, envId: env.id, paneId } }
    },
  },
  set_task_env: {
    // Only "new" creates a worktree and can set off hooks. Assigning an existing environment asks
    // nothing.
    describeConfirmation: (input, context) =>
      textOf(input.env) === 'new' ? askForWorktree(input, context) : null,
    async handler(input, { runner }) {
      const { id: projectId } = findProject(runner, input)
      const tasks = await invokeBackend('list_tasks', { projectId })
      // The comparison is strict, so the text "7" doesn't find task 7.
      const task = tasks.find(({ number }) => number === input.number)
      if (!task) throw new Error(`Unknown task: #${String(input.number)}. Call list_tasks first.`)
      const wanted = requireText(input, 'env')
      if (wanted === 'new') {
        const { worktree } = await runner.createTaskEnv(task.id)
        // Brings the new worktree into the runner's list, so that it is known there before the
        // agent gets its id.
        await runner.refreshProjectEnvs(projectId)
        return { created: { projectId, number: task.number, envId: worktreeEnvId(worktree.path) } }
      }
      // Any form of the local id is stored as LOCAL_ENV_ID, without a lookup. Another id must
      // belong to this project, or findEnv throws.
      const envId = isLocalEnvId(wanted) ? LOCAL_ENV_ID : (await findEnv(runner, input, 'env')).env.id
      await runner.setTaskEnv(task.id, envId)
      return { updated: { projectId, number: task.number, envId } }
    },
  },
  delete_env: {
    async describeConfirmation(input, { runner }) {
      const place = await findOwnWorktree(runner, input)
      // Checked before the question is built, so the person isn't asked about a deletion that
      // would be refused anyway. The summary relies on this when it says that everything is
      // merged.
      const loss = await findLoss(runner, place)
      if (loss) throw new Error(`It was not deleted. This is what would happen: ${loss}`)
      const { env, project, worktree } = place
      return withTechnicalInput(
        {
          title: `Delete the environment "${env.label}"?`,
          summary: 'Its folder and its branch are deleted. Everything in it is merged already.',
          details: confirmationDetails(
            { label: 'Project', value: project.name },
            { label: 'Folder', value: worktree.path },
            worktree.branch ? { label: 'Branch', value: worktree.branch } : null,
          ),
          precondition: { state: worktree.headSha },
        },
        input,
      )
    },
    async handler(input, context) {
      const { runner } = context
      const place = await findOwnWorktree(runner, input)
      const { env, project, worktree } = place
      // Notices commits made since the question, as they move the head of the worktree.
      checkAgreed(context, worktree.headSha)
      // Needed in addition to the head, which stays the same when files are edited without a
      // commit or a terminal starts running.
      const loss = await findLoss(runner, place)
      if (loss) throw new Error(`It was not deleted. This is what would happen: ${loss}`)
      if (!(await runner.deleteGitWorktree(project.id, worktree.path)))
        throw new Error('The environment could not be deleted. Call get_env to see why.')
      return { deleted: true, projectId: project.id, envId: env.id, path: worktree.path }
    },
  },
  merge_env: {
    async describeConfirmation(input, { runner }) {
      const place = await findOwnWorktree(runner, input)
      const merge = await findMerge(runner, place)
      const { commits, files, targetBranch } = merge
      // Either one is enough to go on: changes not committed yet show up as files without any
      // commits.
      if (!files.length && !commits.length) throw new Error('There is nothing to merge in this environment.')
      return withTechnicalInput(
        {
          title: `Merge "${place.env.label}" into ${targetBranch}?`,
          summary: `Its changes, also those that are not committed yet, go into ${targetBranch}. Then the environment is deleted.`,
          details: confirmationDetails(
            { label: 'Project', value: place.project.name },
            commits.length > 0 && {
              label: 'Commits',
              value: commits.map(({ shortSha, subject }) => `${shortSha} ${subject}`).join('\n'),
            },
            files.length > 0 && { label: 'Files', value: fileList(files) },
          ),
          precondition: { state: mergeState(merge) },
        },
        input,
      )
    },
    async handler(input, context) {
      const { runner } = context
      const place = await findOwnWorktree(runner, input)
      const { project, worktree } = place
      const merge = await findMerge(runner, place)
      // The preview is made anew and compared as a whole. If a file had 3 added lines in the
      // question and has 4 now, the texts differ and nothing is merged.
      checkAgreed(context, mergeState(merge))
      // Taken from the preview that was just compared, so the merge goes into the branch that the
      // person agreed to.
      const { targetBranch } = merge
      const message = `Merge ${place.env.label}`
      const { kept, keptFor } = await runner.mergeGitWorktree(
        project.id,
        worktree.path,
        targetBranch,
        message,
      )
      return { merged: true, projectId: project.id, path: worktree.path, targetBranch, kept, keptFor }
    },
  },
} satisfies Record<string, ToolAction>
