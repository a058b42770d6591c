/*
 * Builds the one-line summaries of calls to the application's own tools. Both exported functions
 * first unwrap the arguments and ask `monitorToolSummary` for a special wording; a null from it
 * leads to the general pattern, the label in the past tense followed by the most telling argument.
 * `appSentence` returns plain text, while `appToolSummary` also returns references and keeps out
 * of its text what they show. Without references it falls back to `appSentence`.
 */
import { pastTenseFirstWord } from '@shared/assistant/describe-tool-use.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import { normalizeMonitorSource } from '@shared/ai/monitors.ts'
import { formatDateTime, formatDuration } from '../../app/texts/formats.ts'
import { monitorSourceLabel } from '../monitors/monitor-sources.ts'
import { formatPullRequestNumber } from '../../pull-requests/references.ts'
import { appToolRefs, type ToolRef } from './tool-refs.ts'
import { type Fields, isRecord, textOf, toolCallArguments, unwrapToolOutput } from '../tool-values.ts'

const withDetail = (text: string, detail: string) => (detail ? `${text} · ${detail}` : text)

/**
 * The order is the priority: a call with both `name` and `path` is described by its name.
 */
const SALIENT = [
  'name',
  'title',
  'pane_id',
  'tab_id',
  'path',
  'key',
  'direction',
  'panel',
  'script_id',
  'automation_id',
  'number',
  'project_id',
  'tab',
]
/** The argument that best identifies what a call is about. */
function salientToolArgument(fields: Fields, skip: readonly string[] = []): unknown {
  const key = SALIENT.find(
    name => !skip.includes(name) && fields[name] !== undefined && fields[name] !== null,
  )
  return key && fields[key]
}
const shown = (value: unknown) =>
  typeof value === 'string' ? value : value === undefined || value === null ? '' : JSON.stringify(value)

/**
 * The source in the result is used for pull requests, the one in the arguments for the rest. Where
 * no source, time or label can be read, the text is 'Created monitor' with the label from the
 * arguments, if there is one.
 */
function monitorCreatedSummary(fields: Fields, output: unknown): string {
  const made = isRecord(output) ? normalizeMonitorSource(output.source) : null
  // Only the created monitor tells the forge of a pull request.
  const source = made?.type === 'pullRequest' ? made : normalizeMonitorSource(fields.source)
  const fallback = withDetail('Created monitor', textOf(fields.label))
  if (!source) return fallback
  if (source.type === 'time') {
    if (source.cron) return `Wake on cron ${source.cron}`
    if (source.delayMs !== undefined) return `Wake in ${formatDuration(source.delayMs)}`
    // `toISOString` throws on an invalid date, so a missing or unreadable time becomes NaN and
    // leads to the fallback.
    const at = source.atMs === undefined ? NaN : new Date(source.atMs).getTime()
    return Number.isNaN(at) ? fallback : `Wake at ${formatDateTime(new Date(at).toISOString())}`
  }
  const label = monitorSourceLabel(source)
  if (!label) return fallback
  const number =
    source.type === 'pullRequest' && source.number ? ` ${formatPullRequestNumber(source, source.number)}` : ''
  // Lowers the first letter alone, so capitals further on in the label are kept.
  return `Watching for ${label.charAt(0).toLowerCase()}${label.slice(1)}${number}`
}
function monitorListSummary(output: unknown): string {
  if (!isRecord(output) || !Array.isArray(output.monitors)) return 'Listed monitors'
  const { length } = output.monitors
  return `Listed ${pluralizeCount(length, 'monitor')}`
}

/** For each store and operation: the text, and the field that names the key or collection. */
const STORAGE: Readonly<Record<string, readonly [text: string, field: string]>> = {
  'kv get': ['Read storage key', 'key'],
  'kv list': ['Listed storage keys', 'prefix'],
  'kv set': ['Wrote storage key', 'key'],
  'kv delete': ['Deleted storage key', 'key'],
  'db select': ['Queried collection', 'collection'],
  'db insert': ['Inserted document', 'collection'],
  'db update': ['Updated documents', 'collection'],
  'db delete': ['Deleted documents', 'collection'],
}
function storageToolSummary(fields: Fields): string | null {
  // Store 'kv' and operation 'get' look up 'kv get'. An unknown pair yields null, and the callers
  // go on to the general pattern.
  const [text, field] = STORAGE[`${textOf(fields.store)} ${textOf(fields.operation)}`] ?? []
  return text ? withDetail(text, textOf(fields[field!])) : null
}

/** Summaries that don't follow the pattern of label and argument; null for all other tools. */
function monitorToolSummary(name: string, fields: Fields, output: () => unknown): string | null {
  switch (name) {
    case 'create_monitor':
      return monitorCreatedSummary(fields, unwrapToolOutput(output()))
    case 'list_monitors':
      return monitorListSummary(unwrapToolOutput(output()))
    case 'cancel_monitor':
      return 'Canceled monitor'
    case 'react_to_message':
      // Without an emoji, the filter avoids a double space: 'Removed reaction'.
      return (
        fields.remove ? ['Removed', textOf(fields.emoji), 'reaction'] : ['Reacted', textOf(fields.emoji)]
      )
        .filter(Boolean)
        .join(' ')
    case 'notify_user': {
      const title = textOf(fields.title)
      return title ? `Notified: ${title}` : 'Notified'
    }
    case 'read_automation_storage':
    case 'write_automation_storage':
      return storageToolSummary(fields)
    default:
      return null
  }
}

export function appSentence(name: string, label: string, input: unknown, output: unknown): string {
  const fields = toolCallArguments(input)
  const own = monitorToolSummary(name, fields, () => output)
  if (own) return own
  const key = textOf(fields.key) || 'setting'
  // A value of null is still written out, as 'to null', and strings keep their JSON quotes, as in:
  // Set theme to "dark".
  if (name === 'set_setting')
    return fields.value === undefined ? `Set ${key}` : `Set ${key} to ${JSON.stringify(fields.value)}`
  if (name === 'reset_setting') return `Reset ${key} to default`
  const sentence = withDetail(pastTenseFirstWord(label), shown(salientToolArgument(fields)))
  // 'Focused Pane · left' becomes 'Focused left'.
  return sentence.replace(/^Focused Pane · /, 'Focused ')
}

/**
 * Arguments that references stand for, skipped so that the text doesn't repeat them.
 */
const SHOWN_BY_REFS = ['project_id', 'projectId', 'env_id', 'envId', 'automation_id', 'script_id']
/** The start of a call's summary. The view appends links to `refs`. */
export function appToolSummary(
  name: string,
  label: string,
  input: unknown,
  output: unknown,
): { lead: string; refs: ToolRef[] } {
  const fields = toolCallArguments(input)
  const refs = appToolRefs(name, fields)
  const own = monitorToolSummary(name, fields, () => output)
  if (own) return { lead: own, refs }
  if (!refs.length) return { lead: appSentence(name, label, input, output), refs }
  const salient = salientToolArgument(fields, SHOWN_BY_REFS)
  // `number` isn't skipped above, so it's compared here: if it is 12 and a task reference has the
  // number 12, the text omits it.
  const isTaskNumber = refs.some(ref => ref.kind === 'task' && ref.number === salient)
  return { lead: withDetail(pastTenseFirstWord(label), isTaskNumber ? '' : shown(salient)), refs }
}
