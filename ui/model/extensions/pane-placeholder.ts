/**
 * Supplies the message, icon and optional action label for a pane whose content can't be shown.
 * The placeholder is chosen by a reason string, and `REASON_OF_STATUS` gives the reason that
 * belongs to an extension's status. A reason without an entry of its own gets a general
 * placeholder, so there is a result for any string.
 */
export interface PanePlaceholder {
  message: string
  action?: string
  icon: string
  isError?: boolean
}

/**
 * The keys must match the reasons exactly, including upper and lower case.
 */
const PLACEHOLDERS: Readonly<Record<string, PanePlaceholder>> = {
  remote: { message: 'Unavailable on remote', icon: 'monitor-off' },
  off: { message: 'Extensions disabled', action: 'Enable in Labs', icon: 'flask-conical' },
  NotInstalled: {
    message: 'Extension not installed',
    action: 'Open Extensions settings',
    icon: 'puzzle',
  },
  Disabled: { message: 'Extension disabled', action: 'Enable', icon: 'pause' },
  PaneNotDeclared: {
    message: 'Pane unavailable',
    action: 'Open extension details',
    icon: 'square-dashed',
  },
  Broken: {
    message: 'Extension broken',
    action: 'Open extension details',
    icon: 'triangle-alert',
    isError: true,
  },
  Incompatible: {
    message: 'Extension incompatible',
    action: 'Open extension details',
    icon: 'triangle-alert',
    isError: true,
  },
  ProjectMissing: { message: 'Project missing', action: 'Rebind…', icon: 'folder-x' },
  reloaded: { message: 'Pane reloaded', action: 'Reopen', icon: 'rotate-cw' },
}
const OTHER: PanePlaceholder = { message: 'Extension unavailable', action: 'Reopen', icon: 'unplug' }

export function panePlaceholder(reason: string): PanePlaceholder {
  // Looks at own keys only. Otherwise a reason such as `toString` would find a member inherited
  // from `Object.prototype` instead of getting `OTHER`.
  return Object.hasOwn(PLACEHOLDERS, reason) ? PLACEHOLDERS[reason]! : OTHER
}
/** The placeholder for each status in which an extension shows nothing. */
export const REASON_OF_STATUS: Readonly<Record<string, string>> = {
  needsApproval: 'NotInstalled',
  disabled: 'Disabled',
  broken: 'Broken',
  incompatible: 'Incompatible',
}
