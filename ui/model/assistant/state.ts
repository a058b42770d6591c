/** The assistant over the workspace. */
export interface AssistantAreaState {}

export function defaultAssistantAreaState(): AssistantAreaState {
  return {}
}
