/*
 * Answers what the pages of extensions and the window around them ask for. Opening a page needs an
 * enabled extension whose manifest declares that page, and returns a token. Later commands of the
 * page carry this token, and the frame found by it tells for which extension they are. Requests
 * and commands then run through `host.run`.
 */
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { Backend, Handlers } from '../../service.ts'
import { listProjects } from '../../workspace/app-data.ts'
import type { ExtensionHost } from '../extension-host.ts'
import type { ActiveExtension } from '../installations/stored-extension.ts'
import { isApprovedLink } from './approved-link.ts'

/**
 * Shortest time between two links from the same frame. After a link at 5000 ms, one at 5400 is
 * refused and one at 6000 is allowed.
 */
const LINK_PAUSE_MS = 1000

/**
 * Commands for the pages of extensions. Each page is opened in a frame for a certain place, and has no rights any more when the
 * frame is closed.
 */
export function createFrameHandlers(backend: Backend, host: ExtensionHost): Handlers {
  const { frames, installations, records } = host
  const filesOf = (extension: ActiveExtension) => installations.filesOf(extension, extension.active)
  // No project at all is fine, because a page doesn't have to belong to one. A given id has to
  // exist.
  function checkProject(projectId: string | undefined): void {
    const isKnown = listProjects(backend.database.documents).some(({ id }) => id === projectId)
    if (projectId !== undefined && !isKnown) throw new Error('ProjectMissing')
  }
  return {
    extensions_frame_open({ extensionId, paneId, projectId }) {
      const extension = host.enabled(records.named(extensionId))
      const pane = extension.active.manifest.panes.find(({ id }) => id === paneId)
      if (!pane) throw new Error('PaneNotDeclared')
      checkProject(projectId)
      return frames.open(extension, filesOf(extension), pane)
    },
    extensions_frame_open_rail({ extensionId, part, railItemId }) {
      const extension = host.enabled(records.named(extensionId))
      const item = extension.active.manifest.railItems.find(({ id }) => id === railItemId)
      // `part` picks the page. An unknown item, an unknown part and a part that the manifest
      // leaves out all give undefined and are refused below.
      const entry = { button: item?.entry, tooltip: item?.tooltip, panel: item?.panel }[part]
      if (!item || !entry) throw new Error('PaneNotDeclared')
      return frames.open(extension, filesOf(extension), { entry, title: item.title })
    },
    extensions_frame_close({ token }) {
      frames.close(token)
      return null
    },
    extensions_frame_asset: ({ path, token }) => frames.readAsset(token, path),
    extensions_frame_request({ id, projectId, token, value }) {
      // The installation comes from the token and not from the message, so a page can't make
      // requests for another extension.
      const { installationId } = frames.find(token)
      checkProject(projectId)
      // Requests have no name, so it is empty. A missing value becomes null.
      return host.run(installationId, 'request', '', value ?? null, { id, ...(projectId && { projectId }) })
    },
    extensions_frame_error({ message, token }) {
      host.diagnostics.log(frames.find(token).installationId, 'error', message)
      return null
    },
    extensions_frame_link({ token, url }) {
      const frame = frames.find(token)
      const extension = host.enabled(records.find(frame.installationId))
      if (!isApprovedLink(extension, url)) throw new Error('This link was not approved.')
      const now = performance.now()
      if (now - (frame.linkedAt ?? -Infinity) < LINK_PAUSE_MS) throw new Error('TooManyRequests')
      // Set only for links that are allowed, so refused attempts don't make the wait longer.
      // Before the first link, the time counts as minus infinity.
      frame.linkedAt = now
      return new URL(url).href
    },
    async extensions_run_command({ commandId, installationId, projectId }) {
      const { active } = host.enabled(records.find(installationId))
      if (!active.manifest.commands.some(({ id }) => id === commandId))
        throw new Error('This extension has no such command.')
      // Without the permission for projects, the command still runs but isn't told the project.
      const given = active.manifest.permissions.projects && projectId ? { projectId } : {}
      const answer = await host.run(installationId, 'commands', commandId, given)
      // The answer comes from the extension's code and can be anything. Only a text in `message`
      // is passed on, so `{ message: 5 }` gives an empty object.
      return isPlainRecord(answer) && typeof answer.message === 'string' ? { message: answer.message } : {}
    },
  }
}
