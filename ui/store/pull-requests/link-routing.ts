import {
  DEFAULT_FORGE_REF,
  type ForgeFields,
  type ForgeRef,
  isSameForge,
  nonDefaultForgeFields,
  resolveForgeRef,
} from '@shared/forge-refs.ts'
import { createPullRequestBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PullRequestBinding } from '@shared/workspace/pane-binding-types.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { formatPullRequestTabLabel } from '@/model/pull-requests/formatters.ts'
import { parsePullRequestUrl } from '@/model/pull-requests/pull-request-urls.ts'
import { isSameRepository, projectPullRequestId } from '@/model/pull-requests/references.ts'
import { findPullRequestSummary, unwrapPullRequestSummary } from '@/model/pull-requests/summaries.ts'
import { state } from '../app/state.ts'
import { openLink } from '../open-link.ts'
import { useVelmora } from '../useVelmora.ts'
import { takePendingGlanceIntent, withGlanceIntent } from '../workspace/panes/glance-intent.ts'
import { getCurrentPaneActivation, withPaneActivation } from '../workspace/panes/pane-activation.ts'
import type { PullRequestOpenOptions } from '../workspace/panes/pane-view-state.ts'

/** Returns the forges whose pull request links open in this window instead of the browser: those of the accounts and projects. */
export function knownPullRequestOrigins({
  forgeAccounts,
  pullRequests,
}: Pick<AppState, 'forgeAccounts' | 'pullRequests'> = state): ForgeFields[] {
  const known: ForgeFields[] = [DEFAULT_FORGE_REF]
  for (const ref of [...(forgeAccounts.list ?? []), ...Object.values(pullRequests.forgeRepoByProjectId)])
    if (ref && !known.some(other => isSameForge(other, ref))) known.push(resolveForgeRef(ref))
  return known
}
export function isKnownPullRequestUrl(address: string | null | undefined): boolean {
  return !!address && parsePullRequestUrl(address, knownPullRequestOrigins()) !== null
}

function findProjectId(origin: ForgeFields, repoFullName: string): string | null {
  const found = state.data.projects.find(({ id }) => {
    const repo = state.pullRequests.forgeRepoByProjectId[id]
    return repo && isSameForge(repo, origin) && isSameRepository(origin, repo.repoFullName, repoFullName)
  })
  return found?.id ?? null
}
/** Time limit for finding the project that a clicked link belongs to, in milliseconds. */
const LONGEST_WAIT_MS = 2000

async function resolveRemainingProjects(): Promise<void> {
  const { usePullRequests } = await import('./pull-requests-area.ts')
  const repos = state.pullRequests.forgeRepoByProjectId
  const unknown = state.data.projects.filter(({ id }) => repos[id] === undefined)
  const all = Promise.allSettled(unknown.map(({ id }) => usePullRequests().resolveForgeRepo(id)))
  await Promise.race([all, new Promise(resolve => setTimeout(resolve, LONGEST_WAIT_MS))])
}

/** Describes the pane for a pull request. Null if the project doesn't exist or has no repository on a forge. */
export function createProjectPullRequestBinding(
  projectId: string,
  number: number,
  repoFullName?: string | null,
): PullRequestBinding | null {
  const project = state.data.projects.find(({ id }) => id === projectId)
  const { forgeCapabilitiesByCwd, forgeRepoByProjectId } = state.pullRequests
  const repo = forgeRepoByProjectId[projectId]
  const name = repoFullName ?? repo?.repoFullName
  if (!project || !name) return null
  const title = unwrapPullRequestSummary(
    findPullRequestSummary(state, projectId, projectPullRequestId(state, projectId, number, name)),
  )?.title
  return createPullRequestBinding({
    ...(nonDefaultForgeFields(repo) as Partial<ForgeRef>),
    projectId,
    cwd: project.path,
    repoFullName: name,
    number,
    label: formatPullRequestTabLabel(forgeCapabilitiesByCwd[project.path], number, title),
  })
}

/** Opens the URL of a pull request in a pane if its project is known. Opens other URLs in the browser. */
export async function openPullRequestUrlOrExternal(address: string): Promise<void> {
  const activation = getCurrentPaneActivation()
  const page = parsePullRequestUrl(address, knownPullRequestOrigins())
  if (!page) return openLink(address)
  const glanceIntent = takePendingGlanceIntent()
  const { number, origin, repoFullName } = page
  let projectId = findProjectId(origin, repoFullName)
  if (!projectId) {
    await resolveRemainingProjects()
    projectId = findProjectId(origin, repoFullName)
  }
  const binding = projectId && createProjectPullRequestBinding(projectId, number)
  if (!binding) return openLink(address)
  const { openPane, openPullRequestPaneInDedicatedTab } = useVelmora()
  if (activation)
    await withPaneActivation(activation, () =>
      openPane({ binding, activation, placement: { mode: 'newTab' } }),
    )
  else await withGlanceIntent(glanceIntent, () => openPullRequestPaneInDedicatedTab(binding))
}

/** Opens a pull request from a link beside a commit or branch. */
export async function openPullRequestPaneFromGitSurface(
  projectId: string,
  number: number,
  repoFullName: string | null,
  options?: PullRequestOpenOptions,
): Promise<void> {
  const binding = createProjectPullRequestBinding(projectId, number, repoFullName)
  if (binding) await useVelmora().openPullRequestPaneInDedicatedTab(binding, options)
}

/** Opens a URL that comes from a forge. Only web addresses are allowed, as others could start a program. */
export async function openForgeAddress(address: string | null | undefined): Promise<void> {
  if (/^https?:$/.test(URL.parse(address ?? '')?.protocol ?? '')) await openPullRequestUrlOrExternal(address!)
}
