import { toErrorMessage } from '@shared/errors.ts'
import type {
  ForgeAccountCheck,
  ForgeInstanceProbe,
  ForgeOrigin,
} from '@shared/pull-requests/forge-accounts.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

export type ForgeAccountCallResult<T> = { ok: true; value: T } | { ok: false; error: string }

export interface ForgeAccountChecks {
  /** Finds out which forge runs at the URL the person entered; null on failure. */
  probeForgeInstance: (forge: string, input: string) => Promise<ForgeInstanceProbe | null>
  /** Checks an account's token at its forge. Only this call sends the token; later ones refer to the check by its id. */
  checkForgeAccount: (
    input: ForgeOrigin & { token: string; username?: string },
  ) => Promise<ForgeAccountCallResult<ForgeAccountCheck>>
  recheckForgeAccount: (checkId: string) => Promise<ForgeAccountCallResult<ForgeAccountCheck>>
  addCheckedForgeAccount: (checkId: string) => Promise<ForgeAccountCallResult<null>>
  discardForgeAccountCheck: (checkId: string) => Promise<ForgeAccountCallResult<null>>
}

/** Sends a request about an account. A failure is returned, so that the form can show it, and isn't logged. */
async function call<T>(ask: () => Promise<T>): Promise<ForgeAccountCallResult<T>> {
  if (!hasBackend()) return { ok: false, error: 'Forge accounts require a local backend' }
  try {
    return { ok: true, value: await ask() }
  } catch (error) {
    return { ok: false, error: toErrorMessage(error) }
  }
}

export function createForgeAccountChecks(): ForgeAccountChecks {
  return {
    async probeForgeInstance(forge, input) {
      const result = await call(() => invokeBackend('probe_forge_instance', { forge, input }))
      return result.ok ? result.value : null
    },
    checkForgeAccount: input => call(() => invokeBackend('check_forge_account', { input })),
    recheckForgeAccount: checkId => call(() => invokeBackend('recheck_forge_account', { checkId })),
    addCheckedForgeAccount: checkId => call(() => invokeBackend('add_checked_forge_account', { checkId })),
    discardForgeAccountCheck: checkId =>
      call(() => invokeBackend('discard_forge_account_check', { checkId })),
  }
}
