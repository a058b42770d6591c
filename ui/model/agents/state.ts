/** The agents that can be used, and their sign-ins. */
export interface AgentsAreaState {}

export function defaultAgentsAreaState(): AgentsAreaState {
  return {}
}
