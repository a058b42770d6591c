/*
 * Checks a typed or pasted token, then adds the account by the id of that check. The accepted
 * check lives in the flow, whose primary button verifies first and adds once the status is 'ok'.
 * An edit or the end of the step goes through `reset`, which discards the check and makes pending
 * answers stale. Nothing can be verified until the hint has loaded, as it tells whether a user
 * name is needed.
 */
import type { ForgeAccountCheck, ForgeOrigin, ForgeTokenHint } from '@shared/pull-requests/forge-accounts.ts'
import { computed, type ComputedRef, type Ref, ref, shallowRef, watch } from 'vue'
import { forgeCheckMessage } from '@/model/forges/check-texts.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { ForgeAccountCallResult } from '@/store/forges/forge-account-checks.ts'
import { useForges } from '@/store/forges/forges-area.ts'
import { useAccountAddFlow } from './account-add-flow.ts'

export interface ForgeTokenCheck {
  hint: Ref<ForgeTokenHint | null>
  token: Ref<string>
  username: Ref<string>
  checking: Ref<boolean>
  saving: Ref<boolean>
  error: ComputedRef<string | null>
  canRetry: ComputedRef<boolean>
  retry: () => Promise<void>
  /** Takes a pasted token. Resolves to true if the user name is still missing, so that its field gets the focus. */
  pasteValue: (text: string) => Promise<boolean>
  pasteClipboard: () => Promise<boolean>
}

/** Checks a token and adds its account. The token is sent with the first check, and not kept in the page. */
export function useForgeTokenCheck(origin: ForgeOrigin): ForgeTokenCheck {
  const flow = useAccountAddFlow()
  const forges = useForges()
  const hint = shallowRef<ForgeTokenHint | null>(null)
  const [token, username] = [ref(''), ref('')]
  const [checking, saving] = [ref(false), ref(false)]
  const localError = ref<string | null>(null)
  let isEnded = false
  /** Increases with each edit, so that answers for older input are dropped. */
  let turn = 0

  const isBusy = () => isEnded || checking.value || saving.value
  const isPassword = computed(() => hint.value?.secretKind === 'app_password')
  const canVerify = computed(
    () =>
      hint.value !== null &&
      !!token.value.trim() &&
      (!isPassword.value || !!username.value.trim()) &&
      !checking.value &&
      !saving.value,
  )
  const canAdd = computed(() => flow.check.value?.status === 'ok' && !!flow.check.value.checkId)
  // Another attempt can change the outcome of these two states. It needs the id, since the token
  // is gone from the page.
  const canRetry = computed(() => {
    const check = flow.check.value
    const mayChange = check?.status === 'unreachable' || check?.status === 'failed'
    return !!check?.checkId && mayChange && !checking.value && !saving.value
  })

  const discard = (checkId: string | undefined) => checkId && void forges.discardForgeAccountCheck(checkId)
  // The id is read before the check is cleared. Raising `turn` makes a running answer stale, so
  // `checking` can end right away.
  function reset(): void {
    turn++
    discard(flow.check.value?.checkId)
    flow.setCheck(null)
    localError.value = null
    checking.value = false
  }
  // Has to run during the assignment. If it ran later, emptying the field in `verify` would make
  // that check's own answer stale.
  watch([token, username], reset, { flush: 'sync' })

  async function verify(checkId?: string): Promise<void> {
    if (isBusy() || (!checkId && !canVerify.value)) return
    const sent = checkId ? '' : token.value.trim()
    const name = username.value.trim()
    // Triggers `reset` on a first check, so it must come before `own` and `checking` are set. On a
    // repeat the field is already empty, because typing would have discarded the check, and the id
    // stays valid here.
    token.value = ''
    localError.value = null
    const own = ++turn
    checking.value = true
    let result: ForgeAccountCallResult<ForgeAccountCheck>
    try {
      result = await (checkId
        ? forges.recheckForgeAccount(checkId)
        : forges.checkForgeAccount({ ...origin, token: sent, ...(name && { username: name }) }))
    } catch {
      result = { ok: false, error: `${origin.instance} could not check this token.` }
    }
    // A late answer may still hold a check in the backend, which is discarded. `checking` is left
    // alone, as it may belong to a newer check.
    if (isEnded || own !== turn) {
      if (result.ok) discard(result.value.checkId)
      return
    }
    checking.value = false
    if (result.ok) return flow.setCheck(result.value)
    // The call itself failed, so a repeated check is given up too and a token must be entered
    // again.
    discard(checkId)
    flow.setCheck(null)
    localError.value = forgeCheckMessage(result, origin, sent)
  }
  async function add(): Promise<void> {
    const check = flow.check.value
    if (isBusy() || !canAdd.value || !check) return
    // Adding changes no input, so it takes the current turn instead of a new one.
    const own = turn
    saving.value = true
    try {
      const result = await forges.addCheckedForgeAccount(check.checkId)
      if (isEnded || own !== turn) return
      if (result.ok) return flow.close(true)
      // Comes before the message, which it would otherwise clear.
      reset()
      localError.value = forgeCheckMessage(result, origin)
    } catch {
      if (isEnded || own !== turn) return
      reset()
      localError.value = `${origin.instance} could not add this account.`
    } finally {
      saving.value = false
    }
  }

  flow.offer(() => {
    const isRunning = checking.value || saving.value
    const label = canAdd.value ? 'Add account' : 'Verify'
    return {
      label: checking.value ? 'Verifying' : label,
      disabled: isRunning || (!canAdd.value && !canVerify.value),
      loading: isRunning,
      // Chosen at the press: a successful `add` closes the flow itself.
      async run() {
        await (canAdd.value ? add() : verify())
        return false
      },
    }
  })

  async function pasteValue(text: string): Promise<boolean> {
    // Text that is already in the field isn't overwritten.
    if (isBusy() || token.value) return false
    token.value = text.trim()
    if (!token.value) return false
    if (isPassword.value && !username.value.trim()) return true
    // Does nothing while the hint is missing. The token then stays in the field, for the button.
    await verify()
    return false
  }

  void forges.loadForgeTokenHint(origin).then(loaded => {
    if (!isEnded) hint.value = loaded
  })
  // Runs while the flow still has its check, so that `reset` can discard it.
  flow.onCleanup(() => {
    reset()
    token.value = ''
    username.value = ''
    isEnded = true
  })

  return {
    hint,
    token,
    username,
    checking,
    saving,
    error: computed(
      () => localError.value ?? (flow.check.value && forgeCheckMessage(flow.check.value, origin)),
    ),
    canRetry,
    retry: async () => {
      if (canRetry.value) await verify(flow.check.value!.checkId)
    },
    pasteValue,
    async pasteClipboard() {
      // Reading the clipboard takes time. If somebody types meanwhile, the turn differs and the
      // clipboard's text is ignored.
      const own = turn
      const text = await getActivePlatformAdapter()
        .clipboard.readText()
        .catch(() => null)
      return !isEnded && own === turn && text ? pasteValue(text) : false
    },
  }
}
