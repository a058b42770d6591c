import type { WorkspaceTab } from '@shared/contract/workspace.ts'

export function randomId(prefix: string): string {
  return `${prefix}-${Math.random().toString(36).slice(2, 10)}`
}

export function createWorkspaceTab(): WorkspaceTab {
  return {
    id: randomId('workspace'),
    kind: 'workspace',
    name: 'Workspace',
    root: null,
    dirty: false,
    readOnly: false,
  }
}
