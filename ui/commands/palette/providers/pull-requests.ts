/*
 * Turns the pull requests that the store knows into palette items for opening, reviewing, checking
 * out, merging and closing them, and offers to create one. Both lists collect the pull requests of
 * the ordered projects and look up the forge's wording per project, so that labels use its own
 * noun. To show a pull request, a binding is made from the project, the number and the repository,
 * and given to the store. Other actions go through dialogs or modules that are imported when an
 * item is chosen. The order of the collected pull requests matters, because those after the first
 * hundred only get an item for their page.
 */
import { resolveForgeRef } from '@shared/forge-refs.ts'
import { replaceEmojiShortcodes } from '@/model/app/emoji/emoji-short-codes.ts'
import { findPullRequestWorktree } from '@/model/pull-requests/checkouts/find-worktree.ts'
import { formatPullRequestNoun, formatPullRequestRef } from '@/model/pull-requests/formatters.ts'
import {
  collectProjectPullRequests,
  type KnownPullRequest,
} from '@/model/pull-requests/known-pull-requests.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { getPaletteDialogs, type PullRequestDialogs } from '../palette-dialogs.ts'
import type { CommandPaletteItem, PaletteSource } from '../palette-item.ts'
import { resolveProjectFromCandidates } from '../../active-project.ts'
import type { PaneTargetPaletteContext } from './panes.ts'

/** Only this many pull requests have items for merging, closing and the like. Thousands of items would slow down typing. */
const WITH_ACTIONS = 100

/** Words for checking out a pull request. Without one of them, the person looks for the pull request itself. */
const CHECK_OUT = 'check checkout'

/**
 * Imported on choosing an item, so that listing the items doesn't load the module. Later calls get
 * the same module again.
 */
const loadEnvs = () => import('@/store/pull-requests/pull-request-envs.ts')
/**
 * Shows a pull request in a dedicated tab, on its changes if `tab` is given. If no binding can be
 * made, nothing happens.
 */
async function open(
  { project, pullRequest, repoFullName }: KnownPullRequest,
  store: Velmora,
  tab?: 'changes',
) {
  const { createProjectPullRequestBinding } = await import('@/store/pull-requests/link-routing.ts')
  const binding = createProjectPullRequestBinding(project.id, pullRequest.number, repoFullName)
  if (binding) await store.openPullRequestPaneInDedicatedTab(binding, tab && { tab })
}
/**
 * Makes a handler for the dialog called `name`. The dialogs are looked up when the handler runs,
 * not when the items are built. Without dialogs it resolves to undefined, and otherwise to what
 * the dialog returns, by which the item for `markReady` decides whether to show its toast.
 */
const act =
  (name: keyof PullRequestDialogs, { project, pullId }: KnownPullRequest) =>
  async () =>
    (await getPaletteDialogs()?.loadPullRequestDialogs())?.[name](project.id, pullId)

/** Returns what the forge calls a pull request, and words by which pull requests are found. */
function wordsOf({ state }: Velmora, { id, path }: KnownPullRequest['project']) {
  // Capabilities are kept by folder path, but repositories by project id, so both are taken from
  // the project.
  const { forgeCapabilitiesByCwd, forgeRepoByProjectId } = state.pullRequests
  const capabilities = forgeCapabilitiesByCwd[path]
  const noun = formatPullRequestNoun(capabilities)
  // The entry can be missing or null. The empty object makes sure that there is something to
  // resolve in both cases.
  const { forge } = resolveForgeRef(forgeRepoByProjectId[id] ?? {})
  // The words `pull request pr` are included for each forge, so the usual terms work even where
  // the forge has its own. A noun such as `merge request` is added at the end, while `pull
  // request` isn't repeated.
  return {
    noun,
    search: `${forge} pull request pr${noun === 'pull request' ? '' : ` ${noun}`}`,
    // Makes a reference that fits into a sentence. One that starts with a letter is used as it is;
    // `#12` gets the noun in front, so that a label reads `Merge pull request #12`.
    refOf(number: number) {
      const ref = formatPullRequestRef(capabilities, null, number)
      return /^[a-z]/i.test(ref) ? ref : `${noun} ${ref}`
    },
  }
}

/** Lists the loaded pull requests and their diffs, to show one in a pane. */
export function buildPanePullRequestItems({ store, target }: PaneTargetPaletteContext): CommandPaletteItem[] {
  const projects = orderedProjects(store)
  // Worked out once per project instead of once per pull request. The `!` at the lookup relies on
  // the pull requests being collected from these same projects.
  const words = new Map(projects.map(project => [project.id, wordsOf(store, project)]))
  const { forgeCapabilitiesByCwd } = store.state.pullRequests
  return collectProjectPullRequests(store.state, projects).flatMap((one, index) => {
    const { project, pullRequest, repoFullName } = one
    const { authorLogin, number } = pullRequest
    const { noun, search } = words.get(project.id)!
    const title = replaceEmojiShortcodes(pullRequest.title)
    const label = `${formatPullRequestRef(forgeCapabilitiesByCwd[project.path], null, number)} ${title}`
    // `shown` is spread last, so it can replace the shared label and icon, as the item for the
    // diff does. `key` keeps the ids of a pull request's two items apart.
    const itemOf = (key: string, purpose: string, shown: Partial<CommandPaletteItem>, tab?: 'changes') => ({
      id: `empty-pane:pull-request${key}:${project.id}:${number}`,
      kind: 'git' as const,
      label,
      suffix: project.name,
      icon: 'i-lucide-git-pull-request',
      paneOpen: true,
      search: {
        projectId: project.id,
        fields: {
          project: project.name,
          cwd: project.path,
          context: `${search} ${purpose} ${repoFullName} ${number} ${title} ${authorLogin ?? ''}`,
        },
      },
      async onSelect() {
        const { createProjectPullRequestBinding } = await import('@/store/pull-requests/link-routing.ts')
        const binding = createProjectPullRequestBinding(project.id, number, repoFullName)
        // The tab can only be set once there is a pane, so its id is awaited first. Without a
        // binding or a pane id, the tab is left alone.
        const paneId = binding && (await store.addBindingToPaneTarget(target, binding))
        if (paneId && tab) store.setPullRequestPaneTab(paneId, tab)
      },
      ...shown,
    })
    const page = itemOf('', 'review', { description: `Open ${noun} in ${project.name}` })
    // `index` counts across all projects. With 150 pull requests, the first 100 get two items and
    // the other 50 get one, which makes 250.
    if (index >= WITH_ACTIONS) return [page]
    const changes = {
      label: `${label} — files changed`,
      description: `Review ${noun} in ${project.name}`,
      icon: 'i-lucide-file-diff',
    }
    return [page, itemOf('-diff', 'diff files changed review', changes, 'changes')]
  })
}

export function buildPullRequestCreation({ store }: PaletteSource): CommandPaletteItem[] {
  const target = resolveProjectFromCandidates(store)
  // Only an explicit null hides the item. A project that has no entry for its repository still
  // gets it.
  if (!target || store.state.pullRequests.forgeRepoByProjectId[target.id] === null) return []
  const { noun, search } = wordsOf(store, target)
  return [
    {
      id: 'git:create-pull-request-active',
      kind: 'git',
      label: `Create ${noun}…`,
      description: `Open a ${noun} in ${target.name}`,
      icon: 'i-lucide-git-pull-request',
      search: {
        projectId: target.id,
        fields: { context: `${search} create open new ${target.name}` },
      },
      async onSelect() {
        const { usePullRequests } = await import('@/store/pull-requests/pull-requests-area.ts')
        usePullRequests().openPullRequestCreate(target.id)
      },
    },
  ]
}

export function buildPullRequestItems({ store }: PaletteSource): CommandPaletteItem[] {
  const { state } = store
  const projects = orderedProjects(store)
  const words = new Map(projects.map(project => [project.id, wordsOf(store, project)]))

  const known = collectProjectPullRequests(state, projects)
  // Here, `shown` is spread first, so it can't replace the id, label or search fields. `onlyFor`
  // is taken out of it because it belongs inside `search`.
  const itemOf = (
    one: KnownPullRequest,
    key: string,
    label: string,
    icon: string,
    purpose: string,
    { onlyFor, ...shown }: Partial<CommandPaletteItem> & { onlyFor?: string },
  ): CommandPaletteItem => {
    const { project, pullRequest, repoFullName } = one
    const { authorLogin, number } = pullRequest
    const title = replaceEmojiShortcodes(pullRequest.title)
    return {
      ...shown,
      id: `git:pull-request${key}:${project.id}:${number}`,
      kind: 'git',
      label,
      description: title,
      suffix: project.name,
      icon: `i-lucide-${icon}`,
      search: {
        projectId: project.id,
        onlyFor,
        fields: {
          project: project.name,
          cwd: project.path,
          context: `${words.get(project.id)!.search} ${purpose} ${repoFullName} ${number} ${title} ${authorLogin ?? ''}`,
        },
      },
    }
  }
  const refOf = ({ project, pullRequest }: KnownPullRequest) =>
    words.get(project.id)!.refOf(pullRequest.number)

  // Made from all known pull requests, so each can be opened, even beyond the limit for actions.
  const pages = known.map(one =>
    itemOf(one, '', `Go to ${refOf(one)}`, 'git-pull-request', 'review', {
      paneOpen: true,
      onSelect: () => open(one, store),
    }),
  )
  const recent = known.slice(0, WITH_ACTIONS)
  const checkouts = recent.flatMap(one => {
    const { project, pullId } = one
    // An existing worktree changes what is offered: a plain checkout is left out, and the
    // environment item switches instead of checking out. That item then also loses its `onlyFor`,
    // so switching is found without typing a word for it.
    const hasEnv = findPullRequestWorktree(state, project.id, pullId) !== null
    const envLabel = hasEnv
      ? `Switch to environment for ${refOf(one)}`
      : `Check out ${refOf(one)} in new environment`
    return [
      ...(hasEnv
        ? []
        : [
            itemOf(one, '-checkout', `Check out ${refOf(one)}`, 'git-branch', 'checkout branch', {
              onlyFor: CHECK_OUT,
              onSelect: async () => (await loadEnvs()).checkoutPullRequest(project.id, pullId),
            }),
          ]),
      itemOf(
        one,
        '-checkout-env',
        envLabel,
        hasEnv ? 'split' : 'git-branch-plus',
        'checkout worktree environment env',
        {
          onlyFor: hasEnv ? undefined : `${CHECK_OUT} environment worktree`,
          // The same call serves both labels. It is only told which pull request is meant, not
          // whether an environment exists.
          onSelect: async () => (await loadEnvs()).checkoutPullRequestEnv(project.id, pullId),
        },
      ),
      itemOf(one, '-diff', `Review ${refOf(one)}`, 'file-diff', 'diff files changed review', {
        paneOpen: true,
        onSelect: () => open(one, store, 'changes'),
      }),
    ]
  })
  const changes = recent.flatMap(one => {
    const { draft, merged, state: now } = one.pullRequest
    // The state alone isn't relied on: a pull request that is marked as merged is left out even if
    // its state says `open`.
    if (now !== 'open' || merged) return []
    const name = refOf(one)
    // Each pull request that gets here has two items. A draft can be marked as ready or closed;
    // any other can be merged or closed.
    return [
      draft
        ? itemOf(one, '-ready', `Mark ${name} ready for review`, 'git-pull-request', 'ready draft review', {
            onlyFor: 'ready draft',
            async onSelect() {
              // The result must be shown in a toast, because the pull request's pane may not be visible.
              if (await act('markReady', one)())
                useToastQueue().add({
                  title: `${name} is ready for review`,
                  description: one.project.name,
                  color: 'success',
                })
            },
          })
        : itemOf(one, '-merge', `Merge ${name}`, 'git-merge', 'merge squash rebase', {
            onlyFor: 'merge squash rebase',
            onSelect: act('merge', one),
          }),
      itemOf(one, '-close', `Close ${name}`, 'circle-x', 'close abandon', {
        onlyFor: 'close abandon',
        onSelect: act('close', one),
      }),
    ]
  })
  // Grouped by kind and not by pull request: all pages first, then checkouts and reviews, and last
  // the actions that change a pull request.
  return [...pages, ...checkouts, ...changes]
}
