import type { ForgeCapabilities, ForgeCapabilityKey } from '@shared/pull-requests/forge-accounts.ts'

/** Assumed until the capabilities of a forge are loaded. */
export const defaultForgeCapabilityKeys: readonly ForgeCapabilityKey[] = [
  'threads.reactions',
  'threads.viewedFiles',
  'threads.closingIssues',
  'checks.required',
  'repos.labels',
  'repos.assignableUsers',
  'attachments.fetch',
]

/** Null allows everything. Undefined, which means not loaded yet, allows the defaults. */
export function canUseForgeCapability(
  snapshot: ForgeCapabilities | null | undefined,
  key: ForgeCapabilityKey,
): boolean {
  if (snapshot === undefined) return defaultForgeCapabilityKeys.includes(key)
  return !snapshot || snapshot.support[key] === true || snapshot.support[key] === 'emulated'
}
