/*
 * Builds the rows that describe an extension's permissions, as two lists: what it may access and
 * what it contributes to the app. Both are derived from the same permission set and keep a fixed
 * order of sections. A section with nothing in it adds no row, so a list can be empty.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { ExtensionPermissions, PipelineChannel } from '@shared/extensions/permissions.ts'
import { extensionIcon } from './extension-icons.ts'

export interface ExtensionPermissionRow {
  key: string
  icon: string
  title: string
  /** Distinguishes rows with the same title. */
  code?: string
  detail?: string
  badges?: string[]
}

/**
 * Must stay sorted from the largest unit to the smallest, because the first one that divides the
 * interval is used.
 */
const UNITS = [
  ['hour', 3600],
  ['minute', 60],
  ['second', 1],
] as const
/** Formats an interval in the largest unit that divides it, such as "2 hours" or "90 seconds". */
function formatScheduleInterval(seconds: number): string {
  // 7200 seconds become 2 hours. 5400 isn't a multiple of 3600 and becomes 90 minutes, and 90
  // stays 90 seconds. No unit divides a fraction such as 1.5, so it falls back to seconds.
  const [unit, size] = UNITS.find(([, length]) => seconds % length === 0) ?? UNITS[2]
  const count = seconds / size
  return pluralizeCount(count, unit)
}

function accessRows(set: ExtensionPermissions): ExtensionPermissionRow[] {
  const { background, credentials, externalLinks = [], network, notifications, projects, schedules } = set
  // Gives texts such as "sync every 2 hours" for the detail of the background row. A schedule is
  // enough to show that row, even if `background` isn't set. Without schedules the joined text is
  // empty and the general detail takes its place.
  const plans = schedules.map(
    ({ id, intervalSeconds }) => `${id} every ${formatScheduleInterval(intervalSeconds)}`,
  )
  // The index in the keys of network, credential and link rows keeps them distinct when two
  // entries repeat an origin or a credential field.
  return [
    ...network.map(({ methods, origin }, index) => ({
      key: `network:${index}:${origin}`,
      icon: 'i-lucide-globe',
      title: origin,
      badges: methods,
    })),
    ...credentials.map(({ field, header, methods, origin, prefix, scope }, index) => ({
      key: `credential:${index}:${scope}.${field}`,
      icon: 'i-lucide-key-round',
      title: scope === 'account' ? 'Account credential' : 'Credential',
      code: field,
      detail: `Added by Orvo to ${methods.join(', ')} requests to ${origin} as ${header}: ${prefix}…`,
    })),
    ...externalLinks.map(({ origin }, index) => ({
      key: `link:${index}:${origin}`,
      icon: 'i-lucide-external-link',
      title: origin,
      detail: 'Opens pages in your browser',
    })),
    ...(projects
      ? [{ key: 'projects', icon: 'i-lucide-folder', title: 'Projects', detail: 'Names and links' }]
      : []),
    ...(notifications
      ? [
          {
            key: 'notifications',
            icon: 'i-lucide-bell',
            title: 'Notifications',
            detail: 'Follows your notification rules',
          },
        ]
      : []),
    ...(background || plans.length
      ? [
          {
            key: 'background',
            icon: 'i-lucide-timer',
            title: 'Runs in the background',
            detail: plans.join(' · ') || 'While Orvo is open',
          },
        ]
      : []),
  ]
}

/**
 * The `Record` covers every `PipelineChannel`, so adding a channel there fails type checking until
 * it has a row here. `contributionRows` adds the key.
 */
const PIPELINES: Readonly<Record<PipelineChannel, Omit<ExtensionPermissionRow, 'key'>>> = {
  ci: { icon: 'i-lucide-hammer', title: 'Builds', detail: 'Shows its builds in the Builds button' },
  cd: {
    icon: 'i-lucide-rocket',
    title: 'Deployments',
    detail: 'Shows its deployments in the Deployments button',
  },
}

function contributionRows(set: ExtensionPermissions): ExtensionPermissionRow[] {
  const { commands, eventKinds, panes, pipelines = [], railItems = [] } = set
  // Panes that share a title also show their id. With the titles Logs, Logs and Stats, both Logs
  // rows get a `code` and Stats doesn't. Only panes are compared, so a command with the same title
  // makes no difference.
  const isAlone = (title: string) => panes.filter(pane => pane.title === title).length === 1
  // Panes, rail items, pipelines and commands get a row each, whereas all kinds of events share
  // one row and appear as its badges.
  return [
    ...panes.map(({ id, title }) => ({
      key: `pane:${id}`,
      icon: 'i-lucide-panel-top',
      title,
      ...(!isAlone(title) && { code: id }),
      detail: 'Pane',
    })),
    ...railItems.map(({ action, icon, id, title }) => ({
      key: `rail:${id}`,
      icon: extensionIcon(icon, 'square-dashed'),
      title,
      detail: action.kind === 'panel' ? 'Rail button with a panel' : 'Rail button',
    })),
    ...pipelines.map(({ channel }) => ({ key: `pipelines:${channel}`, ...PIPELINES[channel] })),
    ...commands.map(({ id, title }) => ({
      key: `command:${id}`,
      icon: 'i-lucide-square-terminal',
      title,
      detail: 'Command',
    })),
    ...(eventKinds.length
      ? [
          {
            key: 'events',
            icon: 'i-lucide-inbox',
            title: 'Inbox events',
            badges: eventKinds.map(({ label }) => label),
          },
        ]
      : []),
  ]
}

export function extensionPermissionRows(set: ExtensionPermissions) {
  return { access: accessRows(set), contributions: contributionRows(set) }
}
