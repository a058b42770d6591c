import { projectPullRequestId } from '@/model/pull-requests/references.ts'
import { PULL_REQUEST_FILTERS, type PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { PullRequestList } from '@shared/pull-requests/records.ts'
import { type Fields, textOf } from '@/model/ai/tool-values.ts'
import { confirmationDetails, withTechnicalInput } from '@/model/assistant/client-tool.ts'
import { checkoutPullRequestEnv } from '@/store/pull-requests/pull-request-envs.ts'
import { createProjectPullRequestBinding } from '@/store/pull-requests/link-routing.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ToolAction } from '@/store/assistant/client-tool-context.ts'
import { explorerPanel, findProject, findProjectOrActive, paneTargets, requireOneOf } from './shared.ts'
import { findPullRequestSummary, unwrapPullRequestSummary } from '@/model/pull-requests/summaries.ts'
import { placementOf } from './tabs.ts'

const inGit = explorerPanel('git')
const opens = (kind: string, open: (runner: Velmora, projectId: string) => unknown): ToolAction => ({
  activityTargets: inGit,
  async handler(input, { runner }) {
    const { id: projectId } = findProjectOrActive(runner, input)
    await open(runner, projectId)
    return { opened: { projectId, kind } }
  },
})

export const gitTools = {
  refresh_git_project: {
    activityTargets: inGit,
    async handler(input, { runner }) {
      const { id: projectId } = findProjectOrActive(runner, input)
      const snapshot = await runner.refreshGitProject(projectId, { withWorktree: true })
      const { branch = null, dirty = null } = snapshot?.summary ?? {}
      return { refreshed: { projectId, branch, dirty } }
    },
  },
  open_git_branch_picker: opens('branchPicker', (runner, id) => runner.openGitBranchPicker(id)),
  open_git_stash_dialog: opens('stashDialog', (runner, id) => runner.openGitStashDialog(id)),
  open_git_stash_palette: opens('stashPalette', (runner, id) => runner.openGitStashPalette(id)),
} satisfies Record<string, ToolAction>

function readNumber(input: Fields): number {
  const number = Number(input.number)
  if (!Number.isInteger(number) || number < 1)
    throw new Error('number is required. Call list_pull_requests first.')
  return number
}
const findTitle = ({ state }: Velmora, projectId: string, number: number) =>
  unwrapPullRequestSummary(
    findPullRequestSummary(state, projectId, projectPullRequestId(state, projectId, number)),
  )?.title ?? null
const NO_FORGE = 'This project has no repository on a forge that is known here.'
async function loadList(projectId: string, filter: PullRequestFilter): Promise<PullRequestList> {
  const pulls = usePullRequests()
  const list = await pulls.loadPullRequests(projectId, filter, { forceRefresh: true })
  if (list) return list
  const fault =
    pulls.getPullRequestListAvailability(projectId, filter) ?? pulls.getPullRequestAvailability(projectId)
  if (!fault && !createProjectPullRequestBinding(projectId, 1)) throw new Error(NO_FORGE)
  throw new Error(`The pull requests could not be read. ${fault?.message ?? ''}`.trim())
}

const wholeWorkspace = () => [{ kind: 'workspace' as const, tabId: null }]
export const pullRequestTools = {
  list_pull_requests: {
    activityTargets: explorerPanel('pullRequests'),
    async handler(input, { runner }) {
      const { id: projectId } = findProjectOrActive(runner, input)
      const filter = textOf(input.filter) ? requireOneOf(input, 'filter', PULL_REQUEST_FILTERS) : 'allOpen'
      const { fetchedAtMs, pullRequests } = await loadList(projectId, filter)
      return {
        projectId,
        filter,
        // Tells the agent how old the list is. If the forge doesn't answer, an earlier list is returned.
        readAt: new Date(fetchedAtMs).toISOString(),
        pullRequests: pullRequests.map(
          ({ authorLogin, draft, htmlUrl, merged, number, state, title, updatedAt }) => ({
            number,
            title,
            state,
            draft,
            merged,
            author: authorLogin,
            updatedAt,
            url: htmlUrl,
          }),
        ),
      }
    },
  },
  open_pull_request: {
    activityTargets: wholeWorkspace,
    async handler(input, { runner }) {
      const { id: projectId } = findProject(runner, input)
      const number = readNumber(input)
      await usePullRequests().resolveForgeRepo(projectId)
      const binding = createProjectPullRequestBinding(projectId, number)
      if (!binding) throw new Error(NO_FORGE)
      const view = textOf(input.view) === 'diff' ? 'diff' : 'overview'
      const placement = placementOf(input)
      const options = view === 'diff' ? { tab: 'changes', path: textOf(input.path) || undefined } : undefined
      const pane = await (placement === 'active_tab'
        ? runner.openPullRequestPaneInActiveTab(binding, options)
        : runner.openPullRequestPaneInDedicatedTab(binding, options))
      return { targets: paneTargets(pane), opened: { projectId, number, view, placement } }
    },
  },
  checkout_pull_request: {
    activityTargets: wholeWorkspace,
    describeConfirmation(input, { runner }) {
      const project = findProject(runner, input)
      const number = readNumber(input)
      const title = findTitle(runner, project.id, number)
      const tab = runner.activeTab.value
      return withTechnicalInput(
        {
          title: `Check out pull request #${number}?`,
          summary:
            'Its branch gets a worktree of its own, to which the active tab switches. Nothing in it is run.',
          details: confirmationDetails(
            title ? { label: 'Title', value: title } : null,
            { label: 'Project', value: project.name },
            tab && { label: 'Tab', value: runner.getTabLabel(tab.id) ?? tab.name },
          ),
        },
        input,
      )
    },
    async handler(input, { runner }) {
      const { id: projectId } = findProject(runner, input)
      const number = readNumber(input)
      await usePullRequests().resolveForgeRepo(projectId)
      const pullId = projectPullRequestId(runner.state, projectId, number)
      const envId = await checkoutPullRequestEnv(projectId, pullId, { rethrow: true })
      if (!envId) throw new Error(`Could not check out pull request #${number}.`)
      return { checkedOut: { projectId, number, envId } }
    },
  },
} satisfies Record<string, ToolAction>
