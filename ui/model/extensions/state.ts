/*
 * Describes the part of the app state that belongs to extensions and creates its initial value,
 * with the host off, no extensions and no pipeline summary. Each call builds new objects, so two
 * states don't share a list.
 */
import type { ExtensionsState, InstalledExtension } from '@shared/extensions/installed.ts'
import type { PendingExtension } from '@shared/extensions/permissions.ts'
import type { PipelinesSummary } from '@shared/extensions/pipelines.ts'

export interface ExtensionsView {
  host: ExtensionsState
  list: InstalledExtension[]
  pending: PendingExtension | null
  /**
   * Holds the extension itself and not its id, so replacing `list` doesn't update it.
   */
  uninstallTarget: InstalledExtension | null
  /** Ids of the installations whose details and whose setup are open. */
  detailId: string | null
  setupTarget: string | null
  error: string
  busy: boolean
}
export interface ExtensionsAreaState {
  extensions: ExtensionsView
  /** Builds and deployments; null while neither is shown. */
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
