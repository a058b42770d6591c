/*
 * Connects requests about an extension's settings to the drafts behind them. `extensions_config`
 * is given a draft's id, while a setup page only holds a token, from which `setupOf` finds the
 * frame and its current draft. Edits go into the draft and are saved only by a commit. For a
 * setup, `frame.isReady` also counts: a custom page has to report that it is done before the setup
 * can finish.
 */
import { z } from 'zod'
import type { ExtensionSetupDraft } from '@shared/extensions/settings.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { Handlers } from '../../service.ts'
import type { ExtensionHost } from '../extension-host.ts'
import type { Frame } from '../frames/frame-sessions.ts'
import { isEditKind } from './config-edits.ts'

const options = z
  .array(z.object({ id: z.string(), label: z.string(), detail: z.string().nullish() }))
  .max(10_000)

export function createConfigHandlers(host: ExtensionHost): Handlers {
  const { drafts, frames, installations, records } = host

  function setupOf(token: string): { frame: Frame; draftId: string } {
    const frame = frames.find(token)
    if (!frame.draftId) throw new Error('NotSetupSession')
    return { frame, draftId: frame.draftId }
  }
  const isCustom = ({ installationId }: Frame) =>
    records.find(installationId).active?.manifest.setup?.kind === 'custom'
  function view({ draftId, frame }: ReturnType<typeof setupOf>): ExtensionSetupDraft {
    // Only a custom setup has to report that it is ready. For others, missing fields alone hold it
    // back.
    const isDone = !isCustom(frame) || frame.isReady === true
    return { ...drafts.view(draftId), ready: isDone && drafts.missing(draftId) === null }
  }

  return {
    extensions_config({ action, installationId }) {
      if (action.kind === 'begin') {
        host.enabled(records.find(installationId))
        return drafts.view(drafts.begin(installationId))
      }
      const { draftId, kind } = action
      switch (kind) {
        case 'inspect':
          // Makes the edits again on the current settings. Without this, `commit` throws 'Stale
          // settings' once the settings or the extension's version have changed since the draft
          // began.
          drafts.rebase(draftId)
          return drafts.view(draftId)
        case 'commit':
          drafts.commit(draftId)
          return null
        case 'abort':
          drafts.drop(draftId)
          return null
        default:
          if (!isEditKind(kind)) throw new Error('UnknownMethod')
          drafts.edit(draftId, kind, action)
          return drafts.view(draftId)
      }
    },
    async extensions_lookup({ input, installationId, request }) {
      const found = options.safeParse(await host.run(installationId, 'lookups', request, input))
      if (!found.success) throw new Error('This extension answered with something else than a list.')
      // A null or empty detail is left out.
      return found.data.map(({ detail, ...item }) => ({ ...item, ...(detail && { detail }) }))
    },

    extensions_setup_open({ installationId }) {
      const extension = host.enabled(records.find(installationId))
      const { setup, title } = extension.active.manifest
      if (!setup) throw new Error('This extension has no setup.')
      return frames.open(
        extension,
        installations.filesOf(extension, extension.active),
        { entry: setup.kind === 'custom' ? setup.entry : '', title },
        { draftId: drafts.begin(installationId) },
      )
    },
    extensions_setup_action({ args, method, token }) {
      const session = setupOf(token)
      const { draftId, frame } = session
      if (method === 'abort') {
        drafts.drop(draftId)
        // The page goes on with the same token, so the frame needs a new draft in place of the
        // dropped one.
        frame.draftId = drafts.begin(frame.installationId)
        return null
      }
      if (isEditKind(method)) {
        // After a change, the setup may be incomplete again.
        frame.isReady = false
        drafts.edit(draftId, method, args)
      } else if (method === 'setReady') frame.isReady = isPlainRecord(args) && args.ready === true
      else if (method !== 'beginSetup' && method !== 'inspect') throw new Error('UnknownMethod')
      return view(session)
    },
    extensions_setup_validate: ({ input, token }) =>
      host.run(setupOf(token).frame.installationId, 'validate', '', input ?? null),
    extensions_setup_finish({ token }) {
      const session = setupOf(token)
      const { draftId, frame } = session
      // Has to come before the checks and the commit, because it brings the draft up to date with
      // the stored settings. It also drops edits that no longer fit, so another try after this
      // error goes on without them.
      const problem = drafts.rebase(draftId)
      if (problem) throw new Error(`A change was left out. ${problem}`)
      const missing = drafts.missing(draftId)
      if (missing) throw new Error(`${missing} is still needed.`)
      // Nothing is missing at this point, so this stops only a custom page that hasn't reported
      // `ready: true` since its last edit.
      if (!view(session).ready) throw new Error('This setup isn’t finished.')
      records.change(frame.installationId, { isSetUp: true })
      drafts.commit(draftId)
      frame.draftId = drafts.begin(frame.installationId)
      host.changed()
      return null
    },
  }
}
