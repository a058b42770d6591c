import { createLaterAnswers } from './app/answers-for-later.ts'
import { createAppService } from './app/app-service.ts'
import { serveHost } from './serve-host.ts'
import { createSettingsService } from './settings/settings-service.ts'
import { createTerminalsService } from './terminals/terminals-service.ts'
import { createWorkspaceService } from './workspace/workspace-service.ts'

/** Every area of the backend. Of two that answer one command the later one holds. */
serveHost([
  createLaterAnswers,
  createAppService,
  createSettingsService,
  createWorkspaceService,
  createTerminalsService,
])
