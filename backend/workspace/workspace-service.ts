import type { FolderMoves } from '@shared/moved-folders.ts'
import { gitClient } from '../git/git-client.ts'
import type { Backend, Service } from '../service.ts'
import { createCustomScriptHandlers } from './custom-scripts.ts'
import { createDashboardHandlers } from './dashboards.ts'
import { createProjectCandidates } from './project-candidates.ts'
import { createProjectLogos } from './project-logos.ts'
import { createProjectService } from './projects.ts'
import { createTemplateHandlers } from './templates/templates.ts'

export function createWorkspaceService(
  backend: Backend,
  forges: { ownerPicture: (cwd: string) => Promise<Buffer | null>; lookNow: () => void },
  onMoved: (moves: FolderMoves) => void,
): Service {
  const logos = createProjectLogos(backend, forges.ownerPicture)
  const projects = createProjectService(backend, {
    readOrigin: request => gitClient.run('readOrigin', request),
    onFolderChosen(projectId) {
      void logos.detect(projectId).catch(() => {})
      forges.lookNow()
    },
    async onMoved(moves) {
      onMoved(moves)
      for (const [from, cwd] of Object.entries(moves))
        // Ignores errors, because the project may have no repository.
        if (from !== cwd) await gitClient.run('repairWorktrees', { from, cwd }).catch(() => {})
    },
  })
  return {
    handlers: {
      ...projects.handlers,
      ...logos.handlers,
      ...createProjectCandidates(backend),
      ...createCustomScriptHandlers(backend),
      ...createDashboardHandlers(backend),
      ...createTemplateHandlers(backend),
      search_project_files: request => gitClient.run('searchFiles', request),
    },
    close: () => projects.close?.(),
  }
}
