/** Automations and their runs. */
export interface AutomationsAreaState {}

export function defaultAutomationsAreaState(): AutomationsAreaState {
  return {}
}
