/** Agents are files: no step back through the settings takes a change of them back. */
let changedAt = -Infinity
export const noteAgentChange = (): void => void (changedAt = Date.now())
/** Whether an agent was changed after the settings were: who steps back then means that. Answers so once. */
export function takeAgentChange(settingsChangedAt = -Infinity): boolean {
  const isLatest = changedAt > settingsChangedAt
  changedAt = -Infinity
  return isLatest
}
