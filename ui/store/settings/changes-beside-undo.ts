/** Changes in the settings dialog that its undo button can't revert. */
export type ChangeBesideUndo = 'What was changed in an agent' | 'The order and choice of explorer tabs'

let latest: { what: ChangeBesideUndo; at: number } | null = null
export const noteChangeBesideUndo = (what: ChangeBesideUndo): void => void (latest = { what, at: Date.now() })
/**
 * Returns the last change that undo can't revert, if it is newer than the last change of the settings. The undo button was then
 * probably pressed to revert it. Each change is returned only once.
 */
export function takeChangeBesideUndo(settingsChangedAt = -Infinity): ChangeBesideUndo | null {
  const { what, at } = latest ?? { what: null, at: -Infinity }
  latest = null
  return at > settingsChangedAt ? what : null
}
