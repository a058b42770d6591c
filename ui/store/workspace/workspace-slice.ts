import type { AppState } from '@/model/app/app-state.ts'
import { createWorkspaceBase, type WorkspaceBase } from './base/workspace-base.ts'
import { createWorkspacePanes, type WorkspacePanes } from './panes/workspace-panes.ts'
import { createProjectActivityIndex, type ProjectActivityIndex } from './project-activity-index.ts'
import { createEnvSwitching, type EnvSwitching } from './projects/env-switching.ts'
import { createWorkspaceTabs, type WorkspaceTabs } from './tabs/workspace-tabs.ts'
import { createTemplates, type Templates } from './templates/templates.ts'

export interface WorkspaceSlice
  extends WorkspaceBase, WorkspaceTabs, EnvSwitching, WorkspacePanes, Templates, ProjectActivityIndex {}

type Others = Parameters<typeof createWorkspaceBase>[1] &
  Parameters<typeof createEnvSwitching>[1] &
  Parameters<typeof createWorkspacePanes>[3] &
  Parameters<typeof createTemplates>[2]

export function createWorkspaceSlice(state: AppState, store: Others): WorkspaceSlice {
  const { context, operations: base } = createWorkspaceBase(state, store)
  const tabs = createWorkspaceTabs(context)
  const envs = createEnvSwitching(context, store)
  return {
    ...base,
    ...tabs,
    ...envs,
    ...createWorkspacePanes(context, tabs, envs, store),
    ...createTemplates(context, tabs, store),
    ...createProjectActivityIndex(state, base),
  }
}
