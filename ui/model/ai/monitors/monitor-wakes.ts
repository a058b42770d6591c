/*
 * Turns a monitor's wake into a title, an icon and a headline with optional details. Wakes that
 * expired, failed or paused get fixed texts; a fired one is described by its source type together
 * with the payload. Payload values are unchecked, so they pass through small readers that give
 * undefined for an unexpected type, and the texts then fall back to something more general.
 * `normalizeWakeSource` uses the payload to make the source more specific, which `wakeIcon` needs
 * to pick the icon.
 */
import type { MonitorSource, MonitorWake } from '@shared/ai/monitors.ts'
import { humanizeIdentifier } from '../../app/texts/formats.ts'
import { monitorSourceIcon } from './monitor-sources.ts'
import { isRecord } from '../tool-values.ts'

/** Text for a fired monitor. `preview` is Markdown. */
export interface WakeHeadline {
  headline: string
  line?: string
  preview?: string
}
/**
 * Blank text counts as missing, but other text is returned untrimmed, so Markdown keeps its
 * indentation.
 */
const textIn = (value: unknown) => (typeof value === 'string' && value.trim() ? value : undefined)
/**
 * Keeps 0 and false as the texts '0' and 'false'. Null, objects and arrays give undefined.
 */
const scalarIn = (value: unknown) =>
  ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : undefined

/** Returns the monitor's source. If any automation, task or pull request could fire it, the one that did is filled in. */
export function normalizeWakeSource({ payload = {}, source }: MonitorWake): MonitorSource {
  // The source's own id wins. The payload's id is used only if it is a non-empty string; otherwise
  // the result stays null.
  const filled = (own: string | null, fired: unknown) =>
    own ?? (typeof fired === 'string' && fired ? fired : null)
  switch (source.type) {
    case 'threadPending':
      // Unlike the ids below, the payload's kind replaces the source's own one, so 'any' becomes
      // for example 'plan'.
      return typeof payload.kind === 'string' && payload.kind ? { ...source, kind: payload.kind } : source
    case 'pullRequest':
      return source.number === undefined && typeof payload.number === 'number'
        ? { ...source, number: payload.number }
        : source
    case 'automation':
      return { ...source, automationId: filled(source.automationId, payload.automationId) }
    case 'task':
      return { ...source, taskId: filled(source.taskId, payload.taskId) }
    default:
      return source
  }
}

/**
 * Keyed by the kind of pending request. A kind that isn't listed is shown as "Waiting for input".
 */
const PENDING: Readonly<Record<string, string>> = {
  permission: 'Waiting for permission',
  question: 'Waiting for an answer',
  plan: 'Waiting for plan approval',
  agentCall: 'Waiting for an agent call approval',
}
const SENDERS: Readonly<Record<string, string>> = {
  thread: 'another thread',
  monitor: 'a monitor',
  orvo: 'Orvo',
}

function firedHeadline(source: MonitorSource, payload: Record<string, unknown>): WakeHeadline {
  // Used for status and task changes. Message wakes can have an object in `from`, which gives
  // undefined here and is read separately below.
  const [from, to] = [scalarIn(payload.from), scalarIn(payload.to)]
  switch (source.type) {
    case 'threadTurn': {
      const ended = source.kind === 'failed' ? 'Turn failed' : 'Turn finished'
      // A cancelled turn shows no error, and its headline is "Turn stopped" even if the source's
      // kind is 'failed'.
      const error = payload.cancelled ? undefined : textIn(payload.error)
      return {
        headline: payload.cancelled ? 'Turn stopped' : ended,
        preview: textIn(payload.lastAssistantText) ?? error,
      }
    }
    case 'threadStatus':
      return { headline: `Status changed from ${from ?? '?'} to ${to ?? '?'}` }
    case 'threadPending':
      // The payload's kind comes first, because the source may only say 'any'.
      return { headline: PENDING[scalarIn(payload.kind) ?? source.kind] ?? 'Waiting for input' }
    case 'threadMessage': {
      // A missing or unlisted sender is shown as "you", the person using the page.
      const kind = isRecord(payload.from) ? String(payload.from.kind) : ''
      return { headline: `Message from ${SENDERS[kind] ?? 'you'}`, preview: textIn(payload.text) }
    }
    case 'automation': {
      const status = source.kind === 'finished' ? scalarIn(payload.status) : undefined
      const kind = humanizeIdentifier(source.kind)
      return { headline: status ? `${kind} (${status})` : kind, line: textIn(payload.error) }
    }
    case 'process': {
      const code = scalarIn(payload.exitCode)
      // Checked before the exit code, so that a process that was stopped isn't described by the
      // code it ended with.
      if (payload.stopped) return { headline: 'Stopped' }
      return { headline: code === undefined ? humanizeIdentifier(source.kind) : `Exited with code ${code}` }
    }
    case 'output':
      return { headline: 'Output matched', line: textIn(payload.line) }
    case 'task':
      // Both statuses are needed for "Moved from"; with only one, the kind is shown.
      return { headline: from && to ? `Moved from ${from} to ${to}` : humanizeIdentifier(source.kind) }
    case 'pullRequest':
      return { headline: humanizeIdentifier(source.kind), line: textIn(payload.title) }
    case 'time':
      return { headline: payload.late ? 'Time reached (late)' : 'Time reached' }
  }
}
export function wakeHeadline(wake: MonitorWake): WakeHeadline {
  const { fires = 0, kind, payload = {} } = wake
  // `fires` tells whether the monitor had fired before it expired, which decides between "no
  // further event" and "no event".
  if (kind === 'expired')
    return { headline: fires > 0 ? 'Expired with no further event' : 'Expired with no event' }
  if (kind === 'failed') return { headline: 'Stopped after an error', line: textIn(payload.error) }
  if (kind === 'paused') {
    const count = scalarIn(payload.count) ?? 'many'
    return { headline: `Woken ${count} times in a few minutes; recurring monitors were cancelled` }
  }
  // The other kinds have returned above, so this wake is a fired one.
  return firedHeadline(wake.source, payload)
}

export function wakeTitle({ kind }: MonitorWake): string {
  return {
    fired: 'Monitor fired',
    expired: 'Monitor expired',
    failed: 'Monitor failed',
    paused: 'Monitor paused (rate limit)',
  }[kind]
}
export function wakeIcon(wake: MonitorWake): string {
  const icons = { expired: 'i-lucide-timer-off', failed: 'i-lucide-triangle-alert', paused: 'i-lucide-pause' }
  // The source is normalized first, so that a monitor for 'any' pending request gets the icon of
  // the request that fired it.
  return wake.kind === 'fired' ? monitorSourceIcon(normalizeWakeSource(wake)) : icons[wake.kind]
}
