import type { ClientToolSpec } from '@shared/assistant/tool-spec.ts'
import type { ClientToolConfirmation } from '@shared/contract/assistant.ts'
import { type Fields, isRecord } from '../ai/tool-values.ts'
import type { PaneAddress } from '../workspace/state.ts'

/** A place in the application where the assistant works, or has worked. */
export type ActivityTarget =
  | { kind: 'pane'; tabId: string; paneId: string }
  | { kind: 'workspace'; tabId: string | null }
  | { kind: 'explorer'; panel: string | null; projectId?: string }
  | { kind: 'settings'; tab: string | null; changeId?: string; changeAt?: number }
  | { kind: 'context'; contextId: string }
  // Automations and tasks occur only in the results of tools, for links in the transcript.
  | { kind: 'automation'; automationId: string }
  | { kind: 'task'; projectId: string; number: number }

/** How the page runs a tool. Its errors are written for the agent and name the tool to call next. */
export interface ClientToolAction<Context> {
  activityTargets?: (input: Fields, context: Context) => ActivityTarget[]
  /** The question to the person before the tool runs; null if this call needs no confirmation. */
  describeConfirmation?: (
    input: Fields,
    context: Context,
  ) => ClientToolConfirmation | null | Promise<ClientToolConfirmation | null>
  handler: (input: Fields, context: Context) => unknown
}
export interface ClientTool<Context> extends ClientToolSpec, ClientToolAction<Context> {
  /** Runs only after the person has agreed. `describeConfirmation` may find that a call needs no agreement. */
  destructive: boolean
}

export function activityTargetKey(target: ActivityTarget): string {
  switch (target.kind) {
    case 'pane':
      return `pane:${target.tabId}:${target.paneId}`
    case 'workspace':
      return `workspace:${target.tabId ?? ''}`
    case 'explorer':
      return `explorer:${target.panel ?? ''}:${target.projectId ?? ''}`
    case 'settings':
      return `settings:${target.tab ?? ''}`
    case 'context':
      return `context:${target.contextId}`
    case 'automation':
      return `automation:${target.automationId}`
    case 'task':
      return `task:${target.projectId}:${target.number}`
  }
}

type Detail = ClientToolConfirmation['details'][number]
export const confirmationDetails = (...rows: (Detail | null | undefined | false)[]): Detail[] =>
  rows.filter(row => !!row)
export function withTechnicalInput(
  confirmation: Omit<ClientToolConfirmation, 'technicalInput'>,
  input: Fields,
): ClientToolConfirmation {
  return { ...confirmation, technicalInput: Object.keys(input).length ? input : null }
}
export function genericToolConfirmation(
  title: string,
  summary: string,
  input: Fields,
): ClientToolConfirmation {
  const details = [{ label: 'Effect', value: 'This destructive tool will run if approved.' }]
  return withTechnicalInput({ title: `Run ${title}?`, summary, details }, input)
}

export const CLOSING_TOOL_NAME = /^(?:close|delete)_/
const PANE_FIELDS = ['focused', 'toggled', 'split', 'started', 'restarted', 'stopped']
export function paneTargetOfToolResult(output: Fields): ActivityTarget | null {
  for (const field of PANE_FIELDS) {
    const { paneId, tabId } = (isRecord(output[field]) ? output[field] : {}) as Partial<PaneAddress>
    if (tabId && paneId) return { kind: 'pane', tabId, paneId }
  }
  return null
}
