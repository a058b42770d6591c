/*
 * Tracks which accounts can list repositories for cloning and which one the person has picked. A
 * synchronous watcher on the account list keeps the selection valid, discards outdated results and
 * restores the remembered command-line account. Consumers watch `accountRefresh` to know when to
 * search again. Accounts of command-line tools count for browsing only after one of them was
 * chosen or restored from the settings.
 */
import { toErrorMessage } from '@shared/errors.ts'
import {
  forgeCliName,
  type ForgeAccountRef,
  isSameForge,
  isSameForgeAccount,
  normalizeForgeAccountRef,
} from '@shared/forge-refs.ts'
import type { ForgeOrigin } from '@shared/pull-requests/forge-accounts.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { useAddAccountDialog } from '@/components/ForgeAccounts/useAddAccountDialog.ts'
import { forgeAccountListKey } from '@/model/forges/account-steps.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { state } from '@/store/app/state.ts'
import { useForges } from '@/store/forges/forges-area.ts'
import { type CloneAccount, isClonePickerOpen, listCloneAccounts } from '@/store/forges/repository-search.ts'

export interface CloneAccounts {
  accounts: ComputedRef<CloneAccount[]>
  /** Account whose repositories are listed; null for all accounts. */
  selectedAccount: Ref<ForgeOrigin | null>
  checkingAccounts: ComputedRef<boolean>
  browsingEnabled: ComputedRef<boolean>
  /** Accounts of command-line tools, which are only used after the person agrees. */
  detectedAccounts: ComputedRef<CloneAccount[]>
  connecting: Ref<boolean>
  /** Increases when repositories have to be searched again. */
  accountRefresh: Ref<number>
  connectAccount: (origin?: ForgeOrigin) => Promise<void>
  useDetectedAccount: (account: CloneAccount) => void
}

export function useCloneAccounts(): CloneAccounts {
  const { openAddAccount } = useAddAccountDialog()
  const forges = useForges()
  const { clonePicker } = state.git
  const selectedAccount = shallowRef<ForgeOrigin | null>(null)
  // The command-line account in use; null if none was agreed to. It is kept apart from
  // `selectedAccount`, which holds only forge and instance and so can't tell two logins on the
  // same forge apart.
  const preferred = shallowRef<ForgeAccountRef | null>(null)
  const connecting = ref(false)
  const accountRefresh = ref(0)
  let isGone = false
  let isRemembered = false
  onScopeDispose(() => (isGone = true))
  // Awaited work can finish after the picker was closed or the scope disposed. Check this before
  // touching the shared picker state.
  const isShown = () => !isGone && isClonePickerOpen(state)

  const accounts = computed(() => listCloneAccounts(state))
  const findCli = (wanted: ForgeAccountRef) =>
    accounts.value.find(account => account.source === 'cli' && isSameForgeAccount(account, wanted))
  const checkingAccounts = computed(() => state.forgeAccounts.loading || clonePicker.githubAuthLoading)

  function useCli(account: ForgeAccountRef): void {
    preferred.value = account
    selectedAccount.value = { forge: account.forge, instance: account.instance }
  }
  // Runs synchronously, so the selection is corrected with the change itself and not at the next
  // flush.
  watch(
    [accounts, checkingAccounts],
    ([list, isChecking], [before = []]) => {
      // Compares keys, because a recomputed list can be a new array with the same accounts. On the
      // first run there is no earlier list, so an empty one is used.
      if (forgeAccountListKey(list) !== forgeAccountListKey(before)) {
        forges.clearGitCloneResults()
        accountRefresh.value++
      }
      const selected = selectedAccount.value
      // Once the agreed account has left the list, the selection that came with it must go, too.
      if (preferred.value && !findCli(preferred.value)) preferred.value = selectedAccount.value = null
      if (selected && !list.some(account => isSameForge(account, selected))) selectedAccount.value = null
      // Restoring is tried once, on the first run that finds no check in progress. Later changes
      // to the list therefore can't replace what the person has picked.
      if (isChecking || isRemembered) return
      isRemembered = true
      const remembered = state.settings.gitClonePreferredCliAccount
      if (remembered && findCli(remembered)) useCli(remembered)
    },
    { immediate: true, flush: 'sync' },
  )
  void Promise.all([forges.loadGitHubAuthStatus(), forges.loadCloneForgeAccounts()])

  return {
    accounts,
    selectedAccount,
    checkingAccounts,
    browsingEnabled: computed(
      () =>
        !checkingAccounts.value &&
        (preferred.value !== null ||
          accounts.value.some(({ source }) => source !== 'cli') ||
          clonePicker.githubAuthStatus?.oauthConnected === true),
    ),
    detectedAccounts: computed(() =>
      accounts.value.filter(
        account =>
          account.source === 'cli' &&
          account.login &&
          forgeCliName(account) &&
          !(selectedAccount.value && isSameForge(account, selectedAccount.value)),
      ),
    ),
    connecting,
    accountRefresh,
    async connectAccount(origin) {
      // `connecting` keeps a second call from opening another dialog while the first is pending.
      if (isGone || connecting.value || clonePicker.cloning) return
      connecting.value = true
      try {
        await openAddAccount(origin)
        if (!isShown()) return
        await forges.loadCloneForgeAccounts()
        // Needed even if the list looks the same afterwards, since the watcher only counts changes
        // of its key.
        if (isShown()) accountRefresh.value++
      } catch (error) {
        // After the picker was closed, an error must not show up in its shared state.
        if (isShown()) clonePicker.searchError = toErrorMessage(error)
      } finally {
        connecting.value = false
      }
    },
    useDetectedAccount(account) {
      if (isGone || checkingAccounts.value || connecting.value || clonePicker.cloning) return
      const known = normalizeForgeAccountRef(account)
      // The passed account may come from an outdated list, so it must still be present in the
      // current one.
      if (account.source !== 'cli' || !known || !findCli(known)) return
      useCli(known)
      // On a remote-control client the choice applies here but is not written to the settings
      // draft.
      if (!isRemoteControlClient()) state.settingsDraft.gitClonePreferredCliAccount = known
    },
  }
}
