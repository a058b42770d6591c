import { mapRecord } from './value-coercers.ts'

/** A project's own checkout; every other environment is a linked worktree. */
export const LOCAL_ENV_ID = 'local'

export function isLocalEnvId(id: string | null | undefined): boolean {
  const name = id?.trim()
  return !name || name === LOCAL_ENV_ID
}
/** Only choices that differ from a project's own checkout; null when there are none. */
export function normalizeActiveEnvMap(raw: unknown): Record<string, string> | null {
  const map = mapRecord(raw, id => (typeof id === 'string' && !isLocalEnvId(id) ? id : undefined))
  return Object.keys(map).length ? map : null
}
