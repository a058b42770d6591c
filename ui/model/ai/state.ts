/** Threads with AI agents. */
export interface AiAreaState {}

export function defaultAiAreaState(): AiAreaState {
  return {}
}
