import type { ForgeCapabilities, ForgeCapabilityKey } from '@shared/pull-requests/forge-accounts.ts'

/** What is taken for granted until a forge's abilities are known. */
export const defaultForgeCapabilityKeys: readonly ForgeCapabilityKey[] = [
  'threads.reactions',
  'threads.viewedFiles',
  'threads.closingIssues',
  'checks.required',
  'repos.labels',
  'repos.assignableUsers',
  'attachments.fetch',
]

/** Null allows everything, undefined what is taken for granted. */
export function canUseForgeCapability(
  snapshot: ForgeCapabilities | null | undefined,
  key: ForgeCapabilityKey,
): boolean {
  if (snapshot === undefined) return defaultForgeCapabilityKeys.includes(key)
  return !snapshot || snapshot.support[key] === true || snapshot.support[key] === 'emulated'
}
