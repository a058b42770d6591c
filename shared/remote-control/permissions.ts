import type { RemoteControlPermissions } from '../settings/agent-settings.ts'

export type RemoteControlPermission = keyof RemoteControlPermissions
export type RemoteControlPermissionGroup = 'run' | 'ai' | 'change' | 'tasks'
export const remoteControlPermissionGroups: Readonly<Record<RemoteControlPermissionGroup, string>> = {
  run: 'Run',
  ai: 'AI',
  change: 'Change things',
  tasks: 'Tasks',
}

export interface RemoteControlPermissionEntry {
  key: RemoteControlPermission
  group: RemoteControlPermissionGroup
  label: string
  description: string
  warning?: string
  /** Other permissions without which this one has no effect. */
  requires?: readonly RemoteControlPermission[]
  /** Not offered while a device is being paired. */
  excludeFromSetup?: true
}

export const remoteControlPermissionCatalog: readonly RemoteControlPermissionEntry[] = [
  {
    key: 'allowTerminals',
    group: 'run',
    label: 'Run terminals',
    description: 'Spawn PTY-backed shell sessions and send keystrokes from the remote workspace.',
    warning: 'Effective code execution. Treat the remote browser session like a logged-in shell.',
  },
  {
    key: 'allowScripts',
    group: 'run',
    label: 'Run project scripts',
    description: "Execute the predefined script commands you've added to projects.",
    warning:
      'Lower-risk than free-form terminals because the commands are fixed, but still spawns processes.',
  },
  {
    key: 'allowAiSessions',
    group: 'ai',
    label: 'Use AI sessions',
    description: 'Open the AI chat panel and send prompts from the remote workspace.',
    warning:
      "Threads can be deleted, too. This can't be undone. Where an agent does things without asking, prompts also need Approve AI permission requests.",
  },
  {
    key: 'allowAiGrantPermissions',
    group: 'ai',
    label: 'Approve AI permission requests',
    description:
      'Allow the remote session to grant the AI per-turn permissions (file writes, command execution).',
    warning:
      'The AI can request to write files or run commands. Approving from a remote session is the same as approving locally.',
  },
  {
    key: 'allowAppAiAssistant',
    group: 'ai',
    label: 'Use App AI assistant',
    description: 'Ask the App AI assistant to manipulate the running app through client tools.',
    warning:
      'Client tools can navigate, open panes, and trigger app actions. Backend actions still require their matching remote-control permissions.',
  },
  {
    key: 'allowGitMutations',
    group: 'change',
    label: 'Mutate git state',
    description:
      'Commit, push, pull, fetch, branch, stash, and worktree operations. Read-only inspection (status, diffs, log) stays available regardless.',
  },
  {
    key: 'allowProjectManagement',
    group: 'change',
    label: 'Manage projects',
    description: 'Add, remove, or rescan projects. Adding is also gated by the base directory above.',
  },
  {
    key: 'allowLibraryManagement',
    group: 'change',
    label: 'Manage Library',
    description: 'Save screenshots to the Library and clean up orphaned Library items.',
    warning: "Artifacts can be deleted, too, with all their data. This can't be undone.",
  },
  {
    key: 'allowAutomationManagement',
    group: 'change',
    label: 'Manage automations',
    description:
      'Create, rename, edit, enable/disable, and delete saved automations from the remote workspace.',
  },
  {
    key: 'allowAutomationFire',
    group: 'run',
    label: 'Run automations',
    description:
      'Fire manual and command-palette triggers from the remote workspace. Inner actions still execute on this desktop.',
    warning:
      'An automation may run shell commands, git operations, or AI prompts on this machine. Only enable when you also enabled the matching capabilities above.',
  },
  {
    key: 'allowTaskRead',
    group: 'tasks',
    label: 'View tasks',
    description: 'Read tasks, their comments and board updates from the remote workspace.',
  },
  {
    key: 'allowTaskWrite',
    group: 'tasks',
    label: 'Edit tasks',
    description: 'Create, edit, comment on, move, and delete tasks.',
    requires: ['allowTaskRead'],
  },
  {
    key: 'allowTaskWorkflow',
    group: 'tasks',
    label: 'Run task workflows',
    description: 'Move tasks into steps that start AI agents, and stop or retry their runs.',
    warning:
      'While task implementation runs with full access, starting it also needs Approve AI permission requests.',
    requires: ['allowTaskRead', 'allowTaskWrite', 'allowAiSessions', 'allowAutomationFire'],
  },
  {
    key: 'allowDiskCleanup',
    group: 'change',
    label: 'Allow deleting folders from remote devices',
    description: 'See build folders outside your projects and delete them.',
    warning: "Deleting a folder frees disk space on this desktop and can't be undone.",
    excludeFromSetup: true,
  },
]

/** Whether a permission is effective. It must be granted together with those that it requires. */
export function isPermissionGranted(
  granted: Partial<RemoteControlPermissions> | undefined,
  key: RemoteControlPermission,
): boolean {
  // The right to type commands includes running stored scripts.
  if (key === 'allowScripts' && granted?.allowTerminals) return true
  const requires = remoteControlPermissionCatalog.find(entry => entry.key === key)?.requires ?? []
  return [key, ...requires].every(one => granted?.[one] === true)
}

export const remoteControlPermissionsInGroup = (
  group: RemoteControlPermissionGroup,
): RemoteControlPermissionEntry[] => remoteControlPermissionCatalog.filter(entry => entry.group === group)

/** Names of required permissions that are missing; empty if the permission itself isn't granted. */
export function remotePermissionsMissingRequirements(
  { key, requires = [] }: RemoteControlPermissionEntry,
  granted: Partial<RemoteControlPermissions>,
): string[] {
  if (!granted[key]) return []
  const labelOf = (other: RemoteControlPermission) =>
    remoteControlPermissionCatalog.find(entry => entry.key === other)?.label ?? other
  return requires.filter(other => !granted[other]).map(labelOf)
}
