/*
 * Decides what an extension's code gets when it calls one of the `orvo` functions that machine.ts
 * defines. `answerExtension` picks a case by the function's name, checks the manifest's
 * permissions or a running command where the case needs that, and then hands over to storage, the
 * inbox, diagnostics or the backend. Nothing is kept here between two calls. A refusal is thrown,
 * so it reaches the caller as a rejected promise.
 */
import { z } from 'zod'
import type { UnavailableReason } from '@shared/extensions/pipelines.ts'
import type { Backend } from '../../service.ts'
import { listProjects } from '../../workspace/app-data.ts'
import type { ExtensionInbox } from '../events/inbox.ts'
import type { ActiveExtension } from '../installations/stored-extension.ts'
import type { WholeConfig } from '../settings/config-edits.ts'
import type { Diagnostics } from './diagnostics.ts'
import type { ExtensionStorage } from './extension-storage.ts'
import { guardedFetch } from './guarded-fetch.ts'

const paneRequest = z.object({ paneId: z.string(), projectId: z.string().nullish() })

export interface AroundServices {
  backend: Pick<Backend, 'database' | 'emit'>
  diagnostics: Diagnostics
  storage: ExtensionStorage
  inbox: ExtensionInbox
  configOf: (installationId: string) => WholeConfig
  /** Tells if one of the extension's commands is running. Only the person can start these. */
  isCommanded: (installationId: string) => boolean
  /** Works like `isCommanded`, but returns true only once for each command. */
  takeCommand: (installationId: string) => boolean
  noteProblem: (installationId: string, reason: UnavailableReason) => void
}

function refuse(): never {
  throw new Error('NotAllowed')
}

/** Answers a question of an extension's code. Its arguments may be anything, so they are checked. */
export async function answerExtension(
  around: AroundServices,
  extension: ActiveExtension,
  name: string,
  [first, second]: readonly unknown[],
): Promise<unknown> {
  const { backend, diagnostics, inbox, storage } = around
  const { active, extensionId, installationId } = extension
  const { manifest } = active
  const { notifications, projects } = manifest.permissions
  const { documents } = backend.database
  switch (name) {
    case 'get':
      return storage.get(installationId, String(first))
    case 'set':
      storage.set(installationId, String(first), second)
      return null
    case 'settings': {
      // Secrets and links are left out of the answer. `fetch` below hands the whole settings to
      // `guardedFetch`, so a secret needn't pass through the extension's code.
      const { accounts, values } = around.configOf(installationId)
      return { values, accounts }
    }
    case 'projects': {
      if (!projects) refuse()
      const { links } = around.configOf(installationId)
      return listProjects(documents).map(({ id, name: title }) => ({
        id,
        name: title,
        links: links.filter(link => link.projectId === id),
      }))
    }
    case 'fetch':
      return guardedFetch(manifest, around.configOf(installationId), first, reason =>
        around.noteProblem(installationId, reason),
      )
    case 'emit':
      if (!notifications) refuse()
      inbox.tell(extension, first)
      return null
    case 'withdraw':
      inbox.withdraw(installationId, first)
      return null
    case 'log':
      // Another level, such as 'debug' or none, is logged as 'info'.
      diagnostics.log(
        installationId,
        second === 'error' || second === 'warn' ? second : 'info',
        String(first),
      )
      return null
    case 'openPane': {
      const wanted = paneRequest.safeParse(first)
      if (!wanted.success) throw new Error('InvalidArguments')
      const { paneId, projectId } = wanted.data
      // The pane and the project are checked before `takeCommand`, because that returns true only
      // once for each command. A request with a wrong pane id thus doesn't use up the command.
      if (!manifest.panes.some(({ id }) => id === paneId)) throw new Error('PaneNotDeclared')
      if (projectId && !listProjects(documents).some(({ id }) => id === projectId))
        throw new Error('ProjectMissing')
      // A pane is opened only after a command. Otherwise, an extension could interrupt the person at any time.
      if (!around.takeCommand(installationId)) refuse()
      // A projectId that is null, empty or absent adds no key to the event.
      backend.emit('extensions:open-pane', { extensionId, paneId, ...(projectId && { projectId }) })
      return null
    }
    case 'openSetup':
      // `isCommanded` doesn't use up the command, so the same command can still open a pane
      // afterwards.
      if (!manifest.setup || !around.isCommanded(installationId)) refuse()
      backend.emit('extensions:open-setup', { installationId })
      return null
    default:
      // An unknown name gets the same error as a missing permission.
      return refuse()
  }
}
