/**
 * Has no fields; the function below returns a new empty object.
 */
export interface AssistantAreaState {}

export function defaultAssistantAreaState(): AssistantAreaState {
  return {}
}
