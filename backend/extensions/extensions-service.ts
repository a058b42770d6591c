/*
 * Answers the backend's commands about extensions by passing them to one `ExtensionHost`, which is
 * created together with the service. `extensions_state` waits until the host has begun. Commands
 * that change packages go through `installations`, and those with nothing to tell return null.
 * Commands for frames and for settings are made elsewhere and merged into the same set of
 * handlers.
 */
import { resolve } from 'node:path'
import { stat } from 'node:fs/promises'
import type { Backend, Invoke, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { ExtensionHost } from './extension-host.ts'
import { isApprovedLink } from './frames/approved-link.ts'
import { createFrameHandlers } from './frames/frame-handlers.ts'
import { needsSetup } from './installations/describe-extension.ts'
import { canLinkFolders, isDevelopment } from './installations/linked-folders.ts'
import { permissionsOf } from './packages/describe-manifest.ts'
import { readArchive } from './packages/read-archive.ts'
import { readFolder } from './packages/read-folder.ts'
import { createConfigHandlers } from './settings/config-handlers.ts'

/**
 * Extensions are programs by other people. They add panes, buttons, commands and events, and can only do what the person has
 * approved.
 */
export function createExtensionsService(backend: Backend, invoke: Invoke): Service {
  const host = new ExtensionHost(backend)
  const { diagnostics, inbox, installations, pipelines, records, schedules } = host

  return {
    handlers: {
      async extensions_state() {
        await host.begin()
        return { kind: 'ready' }
      },
      extensions_list: () => host.list(),
      extensions_dev_available: isDevelopment,
      // Before its first approval, an extension has only a pending version. Its permissions are
      // shown then, but no schedules, because none of its code may run.
      extensions_detail({ installationId }) {
        const extension = records.find(installationId)
        const { active, pending } = extension
        return {
          extension: host.describe(extension),
          permissions: permissionsOf((active ?? pending)!.manifest),
          schedules: active ? schedules.read({ ...extension, active }) : [],
          ...diagnostics.read(installationId),
        }
      },

      async extensions_import({ path }) {
        // What the path points to decides how it is read, not its ending. No linked path is passed
        // on, so an imported folder is stored once and not followed afterwards.
        const isFolder = (await stat(path)).isDirectory()
        return installations.take(() => (isFolder ? readFolder(path) : readArchive(path)))
      },
      extensions_link_folder({ path }) {
        if (!canLinkFolders(readSettings(backend.database.documents)))
          throw new Error('Folders are linked in developer mode only.')
        // The path is kept in the record and later compared as text, so it has to be absolute.
        // Reading happens inside `take`, when it is this package's turn.
        return installations.take(() => readFolder(path), resolve(path))
      },
      extensions_review: ({ installationId }) => installations.review(installationId),
      async extensions_approve({ pendingId, reviewDigest }) {
        // Approval always sets `active`, but the type of a stored extension allows null, so it is
        // taken out and put back as present. `setup` tells if there is a setup at all,
        // `needsSetup` if it is still to be done.
        const { active, ...extension } = await installations.approve(pendingId, reviewDigest)
        const { installationId } = extension
        return {
          installationId,
          setup: !!active!.manifest.setup,
          needsSetup: needsSetup({ ...extension, active: active! }, host.config.read(installationId)),
        }
      },
      async extensions_discard_pending({ pendingId }) {
        await installations.discard(pendingId)
        return null
      },
      extensions_set_enabled({ enabled, installationId }) {
        // `setEnabled` removes the `broken` mark, so the failures that led to it are forgiven
        // along with it.
        diagnostics.forgive(installationId)
        installations.setEnabled(installationId, enabled)
        return null
      },
      async extensions_unlink({ installationId }) {
        await installations.unlink(installationId)
        return null
      },
      async extensions_uninstall({ installationId }) {
        await installations.uninstall(installationId)
        return null
      },

      extensions_inbox_list: () => inbox.list(records.list()),
      extensions_notification_rules_get: ({ projectId }) => inbox.rules(records.list(), projectId),
      extensions_notification_rules_set({ eventKind, expectedRevision, installationId, mode, projectId }) {
        records.find(installationId)
        inbox.setRule(installationId, eventKind, projectId, mode, expectedRevision)
        return null
      },

      pipelines_summary: () => pipelines.summary(),
      pipelines_list: query => pipelines.page(query),
      async pipelines_refresh({ channel }) {
        await pipelines.refresh(channel)
        return null
      },
      async pipelines_open({ action, rowKey, runId }) {
        // The list may have changed since it was shown, so row and run are looked up again. The
        // address and the pane are taken from what is found here, and the caller only names them
        // by key.
        const row = pipelines.find(rowKey)
        const run = row?.runs.find(one => one.runId === runId)
        if (!row || !run) throw new Error('This run is no longer there.')
        // The extension may have been turned off since its rows were read.
        const extension = host.enabled(records.find(row.provider.installationId))
        const { extensionId } = extension
        // Without a `paneId`, even the action `pane` goes on to the address. Opening follows a
        // click, so `isApprovedLink` is told that the person has pressed something.
        if (action === 'pane' && run.paneId)
          backend.emit('extensions:open-pane', {
            extensionId,
            paneId: run.paneId,
            ...(row.projectId && { projectId: row.projectId }),
          })
        else if (run.url && isApprovedLink(extension, run.url, true))
          await invoke('open_url', { url: run.url })
        else throw new Error('This address was not approved.')
        return null
      },
      ...createFrameHandlers(backend, host),
      ...createConfigHandlers(host),
    },
    close: () => host.close(),
  }
}
