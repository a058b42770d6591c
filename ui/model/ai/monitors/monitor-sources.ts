/*
 * Turns a monitor's source into what the page shows of it: the watched target with a grouping key,
 * a longer or shorter text, and an icon name. The exported functions switch on `source.type` and
 * keep no state. Several source types can lead to the same target: the thread sources are keyed by
 * their thread, and process and output sources by their pane. In a key, `*` takes the place of an
 * id or number that the source leaves open.
 */
import type { MonitorSource } from '@shared/ai/monitors.ts'
import { stripEnvSuffix } from '@shared/workspace/runtime-keys.ts'
import { humanizeIdentifier, splitCamelCase } from '../../app/texts/formats.ts'

/** The object that a monitor watches. Sources with the same key are grouped. */
export type MonitorTarget = { key: string } & (
  | { kind: 'thread'; threadId: string }
  | { kind: 'automation'; automationId: string | null }
  | { kind: 'script'; scriptId: string }
  | { kind: 'terminal'; paneKey: string }
  | { kind: 'task'; taskId: string | null; projectId: string | null }
  | { kind: 'pullRequest'; projectId: string; number: number | null }
  | { kind: 'time' }
)

/**
 * A `paneKey` with this prefix belongs to a script; other pane keys are treated as terminals.
 */
const SCRIPT = 'script:'
export function monitorSourceTarget(source: MonitorSource): MonitorTarget {
  switch (source.type) {
    case 'time':
      return { kind: 'time', key: 'time' }
    case 'automation': {
      const { automationId } = source
      // A source for any automation gets the key `automation:*`, so such sources form one group,
      // apart from those with an id.
      return { kind: 'automation', key: `automation:${automationId ?? '*'}`, automationId }
    }
    case 'process':
    case 'output': {
      const { paneKey } = source
      if (!paneKey.startsWith(SCRIPT)) return { kind: 'terminal', key: `terminal:${paneKey}`, paneKey }
      const scriptId = stripEnvSuffix(paneKey).slice(SCRIPT.length)
      // The key is the whole `paneKey`, while `scriptId` comes from the key after
      // `stripEnvSuffix`. Pane keys that differ only in that suffix thus stay in separate groups
      // but have the same `scriptId`. For example, 'script:build' gives the id 'build'.
      return { kind: 'script', key: paneKey, scriptId }
    }
    case 'task': {
      const { projectId, taskId } = source
      // Task 't1' gives `task:t1`, whatever its project. Without a task, project 'p1' gives
      // `task:p1:*`, and with neither the key is `task:*:*`.
      return { kind: 'task', key: `task:${taskId ?? `${projectId ?? '*'}:*`}`, taskId, projectId }
    }
    case 'pullRequest': {
      const { number = null, projectId } = source
      // Without a number, the source covers the project's pull requests as a group:
      // `pullRequest:p1:*`, separate from `pullRequest:p1:7`.
      return { kind: 'pullRequest', key: `pullRequest:${projectId}:${number ?? '*'}`, projectId, number }
    }
    // The remaining types are the thread ones. A new source type without a `threadId` needs its
    // own case, or this branch no longer type-checks.
    default:
      return { kind: 'thread', key: `thread:${source.threadId}`, threadId: source.threadId }
  }
}

const whenOf = ({ cron }: { cron?: string }) => (cron ? `Cron ${cron}` : 'At a set time')

/** Describes what a monitor watches, for places that don't name the target separately. */
export function monitorSourceDescription(source: MonitorSource): string {
  // There is no default case, so under strict type checks a new source type must be added here,
  // and likewise in the label and icon functions.
  switch (source.type) {
    case 'time':
      return whenOf(source)
    case 'threadTurn':
      return `Thread turn ${source.kind}`
    case 'threadStatus':
      return source.to ? `Thread status ${source.to}` : 'Thread status change'
    case 'threadPending':
      return source.kind === 'any' ? 'Thread needs input' : `Thread ${source.kind} pending`
    case 'threadMessage':
      return 'Thread message'
    case 'automation':
      return `Automation ${source.kind}`
    case 'process':
      return `Process ${source.kind}`
    case 'output':
      return `Output matches ${source.pattern}`
    case 'task':
      return `Task ${source.kind}`
    case 'pullRequest':
      return `Pull request ${source.kind}`
  }
}
/** Describes what a monitor watches more briefly, for places that name the target beside it. */
export function monitorSourceLabel(source: MonitorSource): string {
  switch (source.type) {
    case 'time':
    case 'output':
      // These two have no shorter form, so the long description is used.
      return monitorSourceDescription(source)
    case 'threadTurn':
      return `Turn ${source.kind}`
    case 'threadStatus':
      return source.to ? `Status ${splitCamelCase(source.to)}` : 'Status change'
    case 'threadPending':
      return source.kind === 'any' ? 'Needs input' : `${humanizeIdentifier(source.kind)} pending`
    case 'threadMessage':
      return 'Message received'
    case 'process':
      // Compared with undefined rather than tested for truth, so that exit code 0 is shown as
      // "Exited with code 0".
      return source.exitCode === undefined
        ? `Process ${splitCamelCase(source.kind)}`
        : `Exited with code ${source.exitCode}`
    case 'task':
      // A target status says more than the kind, so it takes precedence when the source has one.
      return source.to ? `Moved to ${source.to}` : humanizeIdentifier(source.kind)
    case 'automation':
    case 'pullRequest':
      return humanizeIdentifier(source.kind)
  }
}

const PENDING_KIND_ICONS: Readonly<Record<string, string>> = {
  permission: 'i-lucide-shield-question-mark',
  question: 'i-lucide-message-circle-question-mark',
  plan: 'i-lucide-list-checks',
  agentCall: 'i-lucide-bot',
}
export function monitorSourceIcon(source: MonitorSource): string {
  switch (source.type) {
    case 'time':
      return source.cron ? 'i-lucide-calendar-clock' : 'i-lucide-alarm-clock'
    case 'threadTurn':
      return source.kind === 'failed' ? 'i-lucide-circle-x' : 'i-lucide-circle-check'
    case 'threadStatus':
      return 'i-lucide-activity'
    case 'threadPending':
      // Kinds without an icon of their own, such as 'any', get the hand.
      return PENDING_KIND_ICONS[source.kind] ?? 'i-lucide-hand'
    case 'threadMessage':
      return 'i-lucide-message-square'
    case 'automation':
      return 'i-lucide-workflow'
    case 'process':
      return 'i-lucide-square-terminal'
    case 'output':
      return 'i-lucide-text-search'
    case 'task':
      return 'i-lucide-list-todo'
    case 'pullRequest':
      return 'i-lucide-git-pull-request'
  }
}
