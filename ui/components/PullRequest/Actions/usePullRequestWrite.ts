import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { DropdownMenuItem } from '@nuxt/ui'
import type {
  PullRequestActions,
  PullRequestCommit,
  PullRequestMetadataOptions,
} from '@shared/pull-requests/records.ts'
import { computed, type ComputedRef, ref, type Ref } from 'vue'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import {
  type PullRequestPrimaryAction,
  pullRequestPrimaryAction,
  pullRequestSecondaryActions,
} from '@/model/pull-requests/pull-request-actions.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { usePullRequestActions } from '../Dialogs/usePullRequestActions.ts'

type Done = Promise<boolean>

/** Actions that change a pull request. Each resolves to whether it succeeded; failures are shown in a toast. */
export interface PullRequestWrite {
  actions: ComputedRef<PullRequestActions | null>
  pending: ComputedRef<boolean>
  /** Whether the main button's action is running. Changing labels, for example, must not look like a merge. */
  acting: ComputedRef<boolean>
  metadataOptions: ComputedRef<PullRequestMetadataOptions | null>
  /** Whether the first options are being loaded. False while they are only updated. */
  metadataOptionsLoading: Readonly<Ref<boolean>>
  primaryAction: ComputedRef<PullRequestPrimaryAction | null>
  menuItems: ComputedRef<DropdownMenuItem[]>
  loadActions: () => Promise<unknown>
  /** With a text, searches for people and labels that aren't in the list. */
  loadMetadataOptions: (text?: string) => Promise<void>
  setLabels: (names: string[]) => Done
  setAssignees: (logins: string[]) => Done
  setReviewers: (logins: string[]) => Done
  postComment: (body: string) => Done
  /** Opens the dialog, for a shortcut. Returns false if the forge doesn't allow a merge now. */
  openMergeDialog: () => boolean
  openEditDialog: () => boolean
}

export function usePullRequestWrite(source: {
  projectId: () => string | null
  pullId: () => PullRequestId | null
  commits?: () => readonly PullRequestCommit[] | null
  shortcutChips?: () => boolean
}): PullRequestWrite {
  const { commits, pullId, projectId, shortcutChips } = source
  const store = usePullRequests()
  const flows = usePullRequestActions()
  const kbdsOf = useShortcutKbds()

  const of = <T>(act: (projectId: string, pullId: PullRequestId) => T): T | null => {
    const [project, pull] = [projectId(), pullId()]
    return project && pull !== null ? act(project, pull) : null
  }
  const on = (act: (projectId: string, pullId: PullRequestId) => Done) => async () => (await of(act)) ?? false
  const actions = computed(() => of(store.getPullRequestActions))
  const pending = computed(() => of(store.isPullRequestActionPending) ?? false)
  const metadataOptions = computed(() => of(project => store.getPullRequestMetadataOptions(project)))
  const metadataOptionsLoading = ref(false)

  const known = () => commits?.() ?? null
  const acts = ref(0)
  const act = (run: Parameters<typeof on>[0]) => async () => {
    acts.value++
    return await on(run)().finally(() => acts.value--)
  }
  const handlers = {
    merge: act((project, pull) => flows.merge(project, pull, known())),
    enableAutoMerge: act((project, pull) => flows.enableAutoMerge(project, pull, known())),
    disableAutoMerge: act(flows.disableAutoMerge),
    markReady: act(flows.markReady),
    convertToDraft: act(flows.convertToDraft),
    close: act(flows.close),
    reopen: act(flows.reopen),
    edit: on((project, pull) => flows.edit(project, pull, [])),
  }
  const primaryAction = computed(() => pullRequestPrimaryAction(actions.value, handlers, pending.value))
  function openDialog(isAllowed: boolean | undefined, open: () => Done): boolean {
    if (isAllowed === false || pending.value) return false
    void open()
    return true
  }

  return {
    actions,
    pending,
    acting: computed(() => pending.value && acts.value > 0),
    metadataOptions,
    metadataOptionsLoading,
    primaryAction,
    menuItems: computed(() =>
      pullRequestSecondaryActions(
        actions.value,
        handlers,
        primaryAction.value?.id ?? null,
        shortcutChips?.()
          ? { merge: kbdsOf('pullRequestMerge'), edit: kbdsOf('pullRequestEdit') }
          : undefined,
      ),
    ),
    loadActions: async () => await of(store.loadPullRequestActions),
    async loadMetadataOptions(text) {
      metadataOptionsLoading.value = !metadataOptions.value || !!text
      try {
        await of(project => store.loadPullRequestMetadataOptions(project, text))
      } finally {
        metadataOptionsLoading.value = false
      }
    },
    setLabels: names => on((project, pull) => flows.setLabels(project, pull, names))(),
    setAssignees: logins => on((project, pull) => flows.setAssignees(project, pull, logins))(),
    setReviewers: logins => on((project, pull) => flows.setReviewers(project, pull, logins))(),
    postComment: body => on((project, pull) => flows.postComment(project, pull, body))(),
    openMergeDialog: () => openDialog(actions.value?.canMerge, handlers.merge),
    openEditDialog: () => openDialog(actions.value?.canEditMetadata, handlers.edit),
  }
}
