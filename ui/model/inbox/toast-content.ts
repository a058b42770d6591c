import type { PendingSummary } from '@shared/ai/thread-summary.ts'
import { escapePattern } from '@shared/escape-pattern.ts'
import { getRelativePath } from '@shared/paths.ts'
import { toPlainExcerpt } from '../app/texts/text-excerpts.ts'
import { classifyToolCall } from '../ai/tools/tool-classification.ts'
import type { ToolCallKind } from '../ai/tools/tool-kinds.ts'

const VERBS: Partial<Record<ToolCallKind, string>> = {
  read: 'read',
  edit: 'edit',
  delete: 'delete',
  move: 'move',
  search: 'search',
  execute: 'run',
  think: 'think about',
  fetch: 'fetch',
  mcp: 'call',
}

export function firstLine(text: string | undefined): string {
  const lines = (text ?? '').split('\n').map(line => line.trim())
  return lines.find(Boolean) ?? ''
}
export const isPlanReviewInput = ({ kind, planApproval }: PendingSummary): boolean =>
  kind === 'plan' || planApproval === true

/** Title for a subagent's permission request; null if the request comes from the thread's main agent. */
function subagentPermissionTitle(pending: PendingSummary): string | null {
  const { preview, subagentSessionId, subagentTitle, title, toolKind } = pending
  if (!subagentSessionId && !subagentTitle) return null
  const call = classifyToolCall({
    name: title,
    kind: toolKind?.toLowerCase(),
    input: preview,
    output: '',
    displayInput: preview,
  })
  const verb = VERBS[call.kind]
  const wish = verb && call.target ? `${verb} ${call.target}` : (call.sentence ?? title)
  return `${subagentTitle ?? 'Subagent'} wants to ${wish}`
}

export interface InputToastText {
  /** Null if the description is sufficient. */
  title: string | null
  description: string
}

/**
 * Describes what a permission would allow. A file's path gets a verb, because it wouldn't say what happens to the file, and is
 * shortened to be relative to the thread's folder.
 */
function wantedOf({ detailSummary, toolKind }: PendingSummary, cwd = ''): string {
  const detail = firstLine(detailSummary)
  const verb = toolKind && toolKind !== 'execute' ? VERBS[toolKind as ToolCallKind] : undefined
  if (!detail || !verb) return detail
  return `${verb[0]!.toUpperCase()}${verb.slice(1)} ${getRelativePath(detail, cwd) || detail}`
}

/** Text of the notification for a thread's request. `named` replaces ids in it by names. */
export function inputToastText(
  pending: PendingSummary,
  body: string,
  named: (text: string) => string,
  cwd?: string,
): InputToastText {
  const { detailSummary, kind, preview, subagentTitle } = pending
  if (isPlanReviewInput(pending))
    return {
      title: `Plan ready${subagentTitle ? `: ${subagentTitle}` : ''}`,
      description: toPlainExcerpt(kind === 'permission' ? (detailSummary ?? preview) : preview, 120),
    }
  const isQuestion = kind === 'question'
  const question = subagentTitle ? `${subagentTitle} has a question` : null
  const title = isQuestion ? question : kind === 'permission' ? subagentPermissionTitle(pending) : null
  const usual = title && !isQuestion ? '' : preview || body
  return { title: title && named(title), description: named(wantedOf(pending, cwd) || firstLine(usual)) }
}

/** Replaces ids by names. The longest ids go first, because one may be the beginning of another. */
export function replaceIds(text: string, names: ReadonlyMap<string, string>): string {
  const ids = [...names.keys()].filter(Boolean).toSorted((a, b) => b.length - a.length)
  if (!ids.length) return text
  const pattern = new RegExp(ids.map(escapePattern).join('|'), 'g')
  return text.replaceAll(pattern, id => names.get(id)!)
}
