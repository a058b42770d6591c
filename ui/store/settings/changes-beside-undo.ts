/** What is changed on the settings' pages though no step back through the settings takes it back. */
export type ChangeBesideUndo = 'What was changed in an agent' | 'The order and choice of explorer tabs'

let latest: { what: ChangeBesideUndo; at: number } | null = null
export const noteChangeBesideUndo = (what: ChangeBesideUndo): void => void (latest = { what, at: Date.now() })
/** What of this was changed after the settings were: who steps back then means that. Answers so once. */
export function takeChangeBesideUndo(settingsChangedAt = -Infinity): ChangeBesideUndo | null {
  const { what, at } = latest ?? { what: null, at: -Infinity }
  latest = null
  return at > settingsChangedAt ? what : null
}
