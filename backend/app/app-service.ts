import { access } from 'node:fs/promises'
import { resolve } from 'node:path'
import { packProjects } from '@shared/workspace/packed-projects.ts'
import { expandHome, homeFolder } from '@system/places.ts'
import { OWN_WINDOW } from '../clients.ts'
import { explainSilence, sendRequest } from '../network.ts'
import type { Backend, Service } from '../service.ts'
import { automationForPage, readAppData } from '../workspace/app-data.ts'
import { hideFromDevices } from '../settings/device-settings.ts'
import { readSettings } from '../settings/settings-service.ts'
import { setLaunchAtLogin } from '../settings/launch-at-login.ts'
import { createOpenHandlers } from './open-local.ts'
import { getSystemAccentColor } from './system-accent-color.ts'
import { marksCommands } from '../terminals/shell-integration.ts'
import { createUiStateSaves, type StoredWorkspace, uiKeys } from './ui-state-saves.ts'

const CAPABILITIES = [
  'terminal-interest-v1',
  'task-summaries-v1',
  'ai-event-interest-v1',
  'pull-request-demand-v1',
  'ui-state-changes-v1',
]

const FEED_PATIENCE_MS = 15_000

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )

export function createAppService(backend: Backend): Service {
  const { storageNotices } = backend
  return {
    handlers: {
      get_backend_capabilities: () =>
        marksCommands(process.env) ? CAPABILITIES : [...CAPABILITIES, 'shell-without-blocks-v1'],
      get_app_state(_, from = OWN_WINDOW) {
        const { documents } = backend.database
        const keys = uiKeys(from)
        const workspace = documents.get<StoredWorkspace>('ui', keys.workspace) ?? {}
        // The inbox is the same for all pages, so it is read from the desktop window's state.
        const { inbox } = documents.get<StoredWorkspace>('ui', 'workspace') ?? {}
        const settings = readSettings(documents)
        // Tells the system again how to start Orvo, because Orvo's folder may have changed since the last time.
        if (settings.launchAtLogin) setLaunchAtLogin(true)
        const data = readAppData(documents)
        return {
          data: {
            ...data,
            projects: packProjects(data.projects),
            automations: data.automations.map(automationForPage),
          },
          settings: from.device === null ? settings : hideFromDevices(settings),
          workspace: inbox ? { ...workspace, inbox } : workspace,
          explorer: documents.get('ui', keys.explorer) ?? {},
        }
      },
      save_ui_state: createUiStateSaves(backend),
      take_storage_notices: () => storageNotices.splice(0),
      get_home_directory: homeFolder,
      async check_paths_exist({ cwd, paths }) {
        const found = await Promise.all(paths.map(path => exists(resolve(cwd, expandHome(path)))))
        return paths.filter((_, index) => found[index])
      },
      // Nothing has to be reported, because the browser follows the system's colour scheme by itself.
      get_system_color_scheme: () => null,
      get_system_accent_color: getSystemAccentColor,
      /** The host asks for this, because only the backend knows the person's proxy and the authorities that they trust. */
      async read_update_feed({ address }) {
        try {
          const answer = await sendRequest(address, { signal: AbortSignal.timeout(FEED_PATIENCE_MS) })
          return { status: answer.status, body: await answer.json().catch(() => null) }
        } catch (error) {
          throw new Error(explainSilence(error, new URL(address).host), { cause: error })
        }
      },
      ...createOpenHandlers(backend),
    },
  }
}
