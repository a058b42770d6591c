/*
 * Holds the state of one pass through the steps of adding an account, and hands it down with
 * provide and inject. A step registers its button and its cleanups. Moving on runs those cleanups
 * before the next step is set, while closing or disposal runs them a last time and makes later
 * moves do nothing.
 */
import type { ForgeFields } from '@shared/forge-refs.ts'
import type { ForgeAccountCheck } from '@shared/pull-requests/forge-accounts.ts'
import {
  inject,
  type InjectionKey,
  onScopeDispose,
  provide,
  readonly,
  type Ref,
  shallowReadonly,
  shallowRef,
  watch,
} from 'vue'
import { type AccountAddStep, previousAccountAddStep, stepForOrigin } from '@/model/forges/account-steps.ts'

export interface AccountAddPrimaryAction {
  label: string
  disabled: boolean
  loading: boolean
  run: () => Promise<unknown>
}

export interface AccountAddFlow {
  step: Readonly<Ref<AccountAddStep>>
  primary: Readonly<Ref<AccountAddPrimaryAction | null>>
  check: Readonly<Ref<ForgeAccountCheck | null>>
  /** Defines the primary button of the dialog for as long as the current step is shown. */
  offer: (action: () => AccountAddPrimaryAction) => void
  setCheck: (check: ForgeAccountCheck | null) => void
  goTo: (step: AccountAddStep) => void
  back: () => void
  /** Closes the dialog. `added` tells whether an account was added. */
  close: (added: boolean) => void
  /** Runs a function when the step ends, to undo what it started. */
  onCleanup: (run: () => unknown) => void
}
const KEY: InjectionKey<AccountAddFlow> = Symbol('account-add-flow')

export function createAccountAddFlow(
  origin: ForgeFields | null | undefined,
  onClose: (added: boolean) => void,
): AccountAddFlow {
  const step = shallowRef<AccountAddStep>(origin ? stepForOrigin(origin) : { kind: 'pick' })
  const primary = shallowRef<AccountAddPrimaryAction | null>(null)
  const check = shallowRef<ForgeAccountCheck | null>(null)
  let cleanups: (() => unknown)[] = []
  let isClosed = false

  function cleanUp(): void {
    primary.value = null
    // Emptied before the loop, so that a cleanup registered during it isn't run by this pass.
    const due = cleanups
    cleanups = []
    for (const run of due)
      try {
        // A step that throws must not keep the others from being ended. Returned promises are not
        // awaited.
        run()
      } catch (error) {
        console.error('[forge-accounts] a step could not be ended', error)
      }
    // Cleared last, because a cleanup may still need the check's id to discard it.
    check.value = null
  }
  function goTo(next: AccountAddStep): void {
    if (isClosed) return
    cleanUp()
    step.value = next
  }
  // The dialog went away without `close`, so `onClose` isn't called.
  onScopeDispose(() => {
    if (isClosed) return
    isClosed = true
    cleanUp()
  })

  const flow: AccountAddFlow = {
    step: shallowReadonly(step),
    primary: shallowReadonly(primary),
    check: readonly(check) as Readonly<Ref<ForgeAccountCheck | null>>,
    // The watcher follows whatever reactive values `action` reads. Stopping it is itself a
    // cleanup, so an old step can't overwrite the next one's button.
    offer: action => flow.onCleanup(watch(action, now => (primary.value = now), { immediate: true })),
    setCheck: next => {
      if (!isClosed) check.value = next
    },
    goTo,
    back: () => goTo(previousAccountAddStep(step.value)),
    close(added) {
      if (isClosed) return
      // Set before the cleanups, so that a cleanup calling `goTo` or `close` has no effect.
      isClosed = true
      cleanUp()
      onClose(added)
    },
    onCleanup(run) {
      // No later cleanup will come, so work started too late is undone at once.
      if (isClosed) run()
      else cleanups.push(run)
    },
  }
  provide(KEY, flow)
  return flow
}

export function useAccountAddFlow(): AccountAddFlow {
  const flow = inject(KEY, null)
  if (!flow) throw new Error('Account add steps require an account add flow')
  return flow
}
