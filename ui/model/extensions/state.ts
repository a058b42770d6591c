import type { ExtensionsState, InstalledExtension } from '@shared/extensions/installed.ts'
import type { PendingExtension } from '@shared/extensions/permissions.ts'
import type { PipelinesSummary } from '@shared/extensions/pipelines.ts'

/** What others have written for Orvo, and the questions about it that are open. */
export interface ExtensionsView {
  /** How the backend's side of it is doing. */
  host: ExtensionsState
  list: InstalledExtension[]
  /** Under review. */
  pending: PendingExtension | null
  /** Whose removal is to be confirmed. */
  uninstallTarget: InstalledExtension | null
  /** The installations whose details, and whose setup, are open. */
  detailId: string | null
  setupTarget: string | null
  /** Of the last thing that was done with an extension. */
  error: string
  busy: boolean
}
export interface ExtensionsAreaState {
  extensions: ExtensionsView
  /** Builds and deployments; null while nobody wants to see them. */
  pipelinesSummary: PipelinesSummary | null
}

export function defaultExtensionsView(): ExtensionsView {
  return {
    host: { kind: 'off' },
    list: [],
    pending: null,
    uninstallTarget: null,
    detailId: null,
    setupTarget: null,
    error: '',
    busy: false,
  }
}
export function defaultExtensionsAreaState(): ExtensionsAreaState {
  return { extensions: defaultExtensionsView(), pipelinesSummary: null }
}
