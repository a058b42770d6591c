import type { ForgeCapabilities, ForgeCapabilityKey } from '@shared/pull-requests/forge-accounts.ts'

/** The features that every forge is assumed to have until its capabilities are loaded. */
const defaultForgeCapabilityKeys: readonly ForgeCapabilityKey[] = [
  'threads.reactions',
  'threads.viewedFiles',
  'threads.closingIssues',
  'checks.required',
  'repos.labels',
  'repos.assignableUsers',
  'attachments.fetch',
]

/** Whether a feature can be used. If `snapshot` is null, all can; until it is loaded, those assumed by default. */
export function canUseForgeCapability(
  snapshot: ForgeCapabilities | null | undefined,
  key: ForgeCapabilityKey,
): boolean {
  if (snapshot === undefined) return defaultForgeCapabilityKeys.includes(key)
  return !snapshot || snapshot.support[key] === true || snapshot.support[key] === 'emulated'
}
