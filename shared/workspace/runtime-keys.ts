import type { Project } from '../contract/workspace.ts'
import { createPackageShellBinding, createProjectShellBinding } from './pane-binding-factories.ts'
import type { PaneBinding } from './pane-binding-types.ts'
import { artifactRuntimeKey, getShellLocationKey, paneKindOf } from './pane-kinds.ts'

export { artifactRuntimeKey, getShellLocationKey }
export const isShellLocationKey = (key: string): boolean =>
  key.startsWith('shell:') && !key.includes(':instance:')
/** The place of a terminal, without its environment. */
export const shellLocationOf = (key: string): string => stripEnvSuffix(key).split(':instance:')[0]!
/** The places for terminals in projects: the project's own folder and those of its packages. */
export function listProjectShellKeys(projects: readonly Project[]): string[] {
  return projects.flatMap(project =>
    [
      createProjectShellBinding(project),
      ...project.scriptGroups.map(group => createPackageShellBinding(project, group)),
    ].map(getShellLocationKey),
  )
}

/** The key of a pane's process and status. Panes with the same key show the same content. */
export function getBindingRuntimeKey(binding: PaneBinding, paneId: string): string
export function getBindingRuntimeKey(binding: PaneBinding | null, paneId: string): string | null
export function getBindingRuntimeKey(binding: PaneBinding | null, paneId: string): string | null {
  return binding && paneKindOf(binding).runtimeKey(binding, paneId)
}
/** The key of an artifact's page that is selected in a library pane. */
export const libraryArtifactRuntimeKey = (paneId: string, artifactId: string): string =>
  `artifact:library:${paneId}:${artifactId}`
export function stripEnvSuffix(key: string): string {
  return key.split('@env:', 1)[0]!
}
