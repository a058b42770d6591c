import { toErrorMessage } from '@shared/errors.ts'
import { mapRecord, textMap } from '@shared/value-coercers.ts'
import { computed, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { extensionPanelId } from '@/model/app/keys.ts'
import { defaultExtensionsView } from '@/model/extensions/state.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { paneReuseKey } from '@/settings/values/pane-policies.ts'
import { attempt } from '../app/attempt.ts'
import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'
import type { Velmora } from '../store-slices.ts'
import { pickFile, pickFolder } from '../workspace/projects/project-folders.ts'
import { type ExtensionPaneStore, openExtensionPane } from './extension-panes.ts'

const PATHS = 'velmora:extensionPackagePaths'

/** Returns the package file of each installed extension. It is needed to install the extension again. */
function readPackagePaths(): Record<string, string> {
  try {
    return textMap(JSON.parse(localStorage.getItem(PATHS) ?? '{}'))
  } catch {
    return {}
  }
}
function rememberPackagePath(installationId: string, path: string | undefined): void {
  const isKnown = (value: unknown) => (typeof value === 'string' ? value : undefined)
  localStorage.setItem(
    PATHS,
    JSON.stringify({ ...mapRecord(readPackagePaths(), isKnown), [installationId]: path }),
  )
}

export interface ExtensionsOperations {
  /** Lets the person choose a package file or folder, and installs it. A linked folder is reloaded when it changes. */
  installExtension: (from?: 'file' | 'folder' | 'link') => Promise<void>
  reinstallExtension: (installationId: string) => Promise<void>
  packagePathOf: (installationId: string) => string | undefined
  reviewExtension: (installationId: string) => Promise<void>
  approveExtension: () => Promise<void>
  discardExtension: () => Promise<void>
  setExtensionEnabled: (installationId: string, enabled: boolean) => Promise<void>
  unlinkExtension: (installationId: string) => Promise<void>
  uninstallExtension: (confirmed: boolean) => Promise<void>
}

/** The part of the store for extensions. It is created when they are first shown, and only if the person has enabled them. */
function createExtensionsArea(
  state: AppState,
  store: ExtensionPaneStore & Pick<Velmora, 'flushSettingsAutosave'>,
): StoreArea<ExtensionsOperations> {
  const own = state.extensions
  const isOn = computed(() => state.settings.extensionsEnabled && !isRemoteControlClient())
  const isReady = computed(() => isOn.value && state.backendHealth.status === 'ready')
  /** Increases when the backend restarts or extensions are switched on or off. Older replies are then ignored. */
  let epoch = 0
  /**
   * Count the events about the list of extensions and about the program that runs them. A reply that was requested before the
   * latest event is outdated.
   */
  let lists = 0
  let hosts = 0
  /** File of the package that is waiting for approval. */
  let lastPath: string | null = null

  async function refresh(): Promise<void> {
    const before = { epoch, lists, hosts }
    try {
      const host = await invokeBackend('extensions_state')
      // The list is loaded first. Once `host.kind` is "ready", the list is regarded as complete.
      const list = host.kind === 'ready' ? await invokeBackend('extensions_list') : []
      if (epoch !== before.epoch) return
      if (lists === before.lists) own.list = list
      if (hosts === before.hosts) own.host = host
    } catch (error) {
      if (epoch === before.epoch) own.error = toErrorMessage(error)
    }
  }
  watch(
    () => [isOn.value, state.backendHealth.status, state.backendHealth.generation],
    () => {
      epoch++
      Object.assign(own, defaultExtensionsView(), { host: { kind: isOn.value ? 'starting' : 'off' } })
      if (isReady.value) void refresh()
    },
    { immediate: true, flush: 'sync' },
  )

  /** Runs an action, unless another one is running. An error is shown in the list of extensions. */
  async function act(work: (isCurrent: () => boolean) => Promise<unknown>): Promise<void> {
    if (own.busy || own.host.kind !== 'ready') return
    const before = epoch
    const isCurrent = () => epoch === before
    Object.assign(own, { busy: true, error: '' })
    try {
      await work(isCurrent)
    } catch (error) {
      if (isCurrent()) own.error = toErrorMessage(error)
    } finally {
      if (isCurrent()) own.busy = false
    }
  }
  async function take(path: string, isLinked: boolean, isCurrent: () => boolean): Promise<void> {
    const taken = await invokeBackend(isLinked ? 'extensions_link_folder' : 'extensions_import', { path })
    lastPath = isLinked ? null : path
    if (taken.activated && lastPath) rememberPackagePath(taken.installationId, lastPath)
    if (isCurrent()) own.pending = taken.activated ? null : taken
  }
  function forgetChoices(extensionId: string): void {
    const { extensionPaneReuse, railButtonsHidden } = state.settingsDraft
    const buttons = extensionPanelId(extensionId, '')
    const panes = paneReuseKey(extensionId, '')
    state.settingsDraft.railButtonsHidden = railButtonsHidden.filter(key => !key.startsWith(buttons))
    state.settingsDraft.extensionPaneReuse = Object.fromEntries(
      Object.entries(extensionPaneReuse).filter(([key]) => !key.startsWith(panes)),
    )
    void store.flushSettingsAutosave()
  }
  const review = (installationId: string) =>
    act(async isCurrent => {
      const pending = await invokeBackend('extensions_review', { installationId })
      lastPath = null
      if (isCurrent()) own.pending = pending
    })

  return {
    operations: {
      async installExtension(from = 'file') {
        await act(async isCurrent => {
          const filters = [{ name: 'Extension package', extensions: ['tgz'] }]
          const path = await (from === 'file' ? pickFile(filters) : pickFolder())
          if (path && isCurrent()) await take(path, from === 'link', isCurrent)
        })
      },
      async reinstallExtension(installationId) {
        const path = readPackagePaths()[installationId]
        if (path) await act(isCurrent => take(path, false, isCurrent))
      },
      packagePathOf: installationId => readPackagePaths()[installationId],
      reviewExtension: review,
      approveExtension: () =>
        act(async isCurrent => {
          const { pending } = own
          if (!pending) return
          const { pendingId, review: seen } = pending
          const approved = await invokeBackend('extensions_approve', {
            pendingId,
            reviewDigest: seen.reviewDigest,
          })
          if (lastPath) rememberPackagePath(approved.installationId, lastPath)
          if (!isCurrent() || own.pending !== pending) return
          own.pending = null
          if (approved.setup && approved.needsSetup) own.setupTarget = approved.installationId
        }),
      discardExtension: () =>
        act(async isCurrent => {
          const { pending } = own
          if (!pending) return
          await invokeBackend('extensions_discard_pending', { pendingId: pending.pendingId })
          if (isCurrent() && own.pending === pending) own.pending = null
        }),
      setExtensionEnabled: (installationId, enabled) =>
        act(() => invokeBackend('extensions_set_enabled', { installationId, enabled })),
      unlinkExtension: installationId => act(() => invokeBackend('extensions_unlink', { installationId })),
      async uninstallExtension(confirmed) {
        const target = own.uninstallTarget
        if (!confirmed) own.uninstallTarget = null
        else if (target)
          await act(async isCurrent => {
            await invokeBackend('extensions_uninstall', { installationId: target.installationId })
            rememberPackagePath(target.installationId, undefined)
            forgetChoices(target.extensionId)
            if (isCurrent() && own.uninstallTarget === target) own.uninstallTarget = null
          })
      },
    },
    events: {
      'extensions:changed'(list) {
        if (!isOn.value) return
        lists++
        own.list = list
        if (!list.some(({ installationId }) => installationId === own.detailId)) own.detailId = null
      },
      'extensions:state'(host) {
        if (!isOn.value) return
        hosts++
        own.host = host
        if (host.kind !== 'ready') own.setupTarget = null
      },
      'extensions:open-setup'({ installationId }) {
        if (isOn.value) own.setupTarget = installationId
      },
      'extensions:linked-review'({ installationId }) {
        // If the person is reading another extension's review, that one stays. The new one can be opened from the list.
        const isFree = !own.pending || own.pending.pendingId === installationId
        if (isOn.value && isFree) void review(installationId)
      },
      'extensions:frames-revoked'({ installationId }) {
        if (own.setupTarget === installationId) own.setupTarget = null
      },
      'extensions:open-pane': reference =>
        isOn.value && attempt(state, openExtensionPane(reference, state, store)),
    },
  }
}

export const useExtensionsStore = lateArea(createExtensionsArea)
