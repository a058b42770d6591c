/** Changes made in the settings dialog that its undo can't revert. */
export type ChangeBesideUndo = 'What was changed in an agent' | 'The order and choice of explorer tabs'

let latest: { what: ChangeBesideUndo; at: number } | null = null
export const noteChangeBesideUndo = (what: ChangeBesideUndo): void => void (latest = { what, at: Date.now() })
/**
 * The last such change, if it is newer than the last change of the settings: undo was then probably meant for it. Returns each
 * change only once.
 */
export function takeChangeBesideUndo(settingsChangedAt = -Infinity): ChangeBesideUndo | null {
  const { what, at } = latest ?? { what: null, at: -Infinity }
  latest = null
  return at > settingsChangedAt ? what : null
}
