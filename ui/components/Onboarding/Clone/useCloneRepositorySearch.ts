/*
 * Drives the clone field: the text is either resolved to a URL, which becomes the only item, or
 * used to search the repositories of the connected accounts. Changes to the text, the accounts or
 * the cloning state go through `plan`, which replaces any pending search with a delayed new one.
 * The results live in the shared picker state, so they are cleared when the search becomes
 * inactive or the scope ends. Keyboard and pointer share one index into the items, and it returns
 * to the first item whenever they change.
 */
import { cloneDisplayName } from '@shared/clone-url.ts'
import { isDefaultForgeRef, isSameForge } from '@shared/forge-refs.ts'
import type { ForgeRepository } from '@shared/pull-requests/forge-accounts.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, useId, watch } from 'vue'
import { rovingIndexForKey } from '@/model/app/roving-index.ts'
import { resolveCloneUrl } from '@/model/forges/clone-urls.ts'
import { forgeIconName } from '@/model/pull-requests/forge-links.ts'
import { state } from '@/store/app/state.ts'
import { useForges } from '@/store/forges/forges-area.ts'
import { isClonePickerOpen } from '@/store/forges/repository-search.ts'
import { knownPullRequestOrigins } from '@/store/pull-requests/link-routing.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type CloneAccounts, useCloneAccounts } from './useCloneAccounts.ts'

const DELAY_MS = 250
const LIMIT = 50

export interface CloneItem {
  id: string
  label: string
  icon: string
  url: string
  /**
   * Missing if the item comes from a typed URL.
   */
  repository?: ForgeRepository
}

export interface CloneRepositorySearch extends CloneAccounts {
  query: Ref<string>
  listId: string
  resolvedUrl: ComputedRef<string | null>
  loading: ComputedRef<boolean>
  items: ComputedRef<CloneItem[]>
  selected: ComputedRef<CloneItem | undefined>
  select: (index: number) => void
  clone: () => void
  onKeydown: (event: KeyboardEvent) => void
  addedUrls: ComputedRef<ReadonlySet<string>>
}

/**
 * A missing or unreadable date becomes 0, so the repository sorts last. NaN would break the
 * comparison.
 */
const updatedAt = ({ updatedAt: time }: ForgeRepository) => Date.parse(time ?? '') || 0

/** Logic of the field in which the person searches a repository or types its URL. */
export function useCloneRepositorySearch(): CloneRepositorySearch {
  const accounts = useCloneAccounts()
  const forges = useForges()
  const { cloneGitRepository } = useVelmora()
  const { clonePicker } = state.git
  const query = ref('')
  const listId = `${useId()}-repositories`
  const index = ref(0)
  const isWaiting = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined

  const resolvedUrl = computed(() => resolveCloneUrl(query.value, knownPullRequestOrigins()))
  const isActive = computed(
    () => isClonePickerOpen(state) && accounts.browsingEnabled.value && !resolvedUrl.value,
  )
  watch(query, () => (clonePicker.cloneError = null), { flush: 'sync' })

  // Each call drops the timer and the running search first, so five quick keystrokes lead to one
  // search, 250 ms after the last.
  function plan(): void {
    clearTimeout(timer)
    forges.cancelGitCloneSearch()
    // Also feeds `loading`, so the list shows as loading during the delay, before any request is
    // sent.
    isWaiting.value = isActive.value && !clonePicker.cloning
    // Starting a clone only pauses searching. The results stay as long as the search is active.
    if (!isActive.value) forges.clearGitCloneResults()
    if (!isWaiting.value) return
    timer = setTimeout(() => {
      isWaiting.value = false
      void forges.searchForgeRepositories(query.value, { limit: LIMIT })
    }, DELAY_MS)
  }
  // `cloning` is a source so that a search dropped by a clone is planned again afterwards.
  // `accountRefresh` repeats the search for unchanged text.
  watch([query, isActive, accounts.accountRefresh, () => clonePicker.cloning], plan, { immediate: true })
  onScopeDispose(() => {
    clearTimeout(timer)
    forges.clearGitCloneResults()
  })

  const repositories = computed(() => {
    const selected = accounts.selectedAccount.value
    // Leaves out repositories of a forge that currently has a warning, even if some were found.
    const found = clonePicker.forgeRepositories.filter(
      repository =>
        (!selected || isSameForge(repository, selected)) &&
        !clonePicker.forgeRepositoryWarnings.some(warning => isSameForge(warning, repository)),
    )
    // With text, the order of the search results is kept. Without it, the most recently updated
    // come first.
    return query.value.trim() ? found : found.toSorted((a, b) => updatedAt(b) - updatedAt(a))
  })
  const items = computed<CloneItem[]>(() => {
    const url = resolvedUrl.value
    if (url) return [{ id: `${listId}-url`, label: cloneDisplayName(url), icon: 'i-lucide-git-fork', url }]
    return repositories.value.map(repository => {
      const { cloneUrl, forge, fullName, id, instance } = repository
      // Outside the default forge, the key includes forge and instance, so equal names on two
      // instances get different element IDs.
      const key = isDefaultForgeRef(repository) ? id : `${forge}:${instance}/${fullName}`
      return {
        id: `${listId}-git:repo:${key}`,
        label: fullName,
        icon: forgeIconName(repository),
        url: cloneUrl,
        repository,
      }
    })
  })
  // Synchronous, so that Enter right after a change can't clone whatever sits at the old index in
  // the new list.
  watch(items, () => (index.value = 0), { flush: 'sync' })
  const selected = computed(() => items.value[index.value])

  function clone(): void {
    // With an empty list nothing is selected, and the call does nothing.
    if (selected.value && !clonePicker.cloning) void cloneGitRepository(selected.value.url)
  }
  return {
    ...accounts,
    query,
    listId,
    resolvedUrl,
    loading: computed(() => isActive.value && (isWaiting.value || clonePicker.forgeRepositoriesLoading)),
    items,
    selected,
    select(at) {
      if (!clonePicker.cloning) index.value = at
    },
    clone,
    onKeydown(event) {
      // While an input method is composing, Enter confirms the text and must not start a clone.
      if (event.isComposing || event.defaultPrevented || clonePicker.cloning) return
      const isPlain = !event.altKey && !event.ctrlKey && !event.metaKey && !event.shiftKey
      // Only the arrow keys move in the list. Home and End are for the text.
      const next = event.key.startsWith('Arrow')
        ? rovingIndexForKey(event, index.value, items.value.length)
        : null
      if (next !== null) index.value = next
      else if (event.key === 'Enter' && isPlain) clone()
      else return
      // Reached only by keys handled above. The others keep their effect in the text field.
      event.preventDefault()
    },
    addedUrls: computed(() => {
      // A cloned URL counts as added only while its project still exists, so a removed project can
      // be cloned again.
      const ids = new Set(state.data.projects.map(({ id }) => id))
      return new Set(Object.entries(clonePicker.cloned).flatMap(([url, id]) => (ids.has(id) ? url : [])))
    }),
  }
}
