import { gitClient } from '../git/git-client.ts'
import type { Backend, Service } from '../service.ts'
import { createCustomScriptHandlers } from './custom-scripts.ts'
import { createDashboardHandlers } from './dashboards.ts'
import { createProjectLogos } from './project-logos.ts'
import { createProjectService } from './projects.ts'

/** Projects, their scripts, dashboards, and what the page asks about its tabs. */
export function createWorkspaceService(backend: Backend): Service {
  const logos = createProjectLogos(backend)
  const projects = createProjectService(backend, {
    onFolderChosen: projectId => void logos.detect(projectId).catch(() => {}),
  })
  return {
    handlers: {
      ...projects.handlers,
      ...logos.handlers,
      ...createCustomScriptHandlers(backend),
      ...createDashboardHandlers(backend),
      search_project_files: request => gitClient.run('searchFiles', request),
      // Until there are templates, none is offered and none waits for what is dropped.
      list_builtin_workspace_templates: () => [],
      fill_workspace_template_placeholder: () => null,
      get_default_workspace_template_candidate: () => null,
    },
    close: () => projects.close?.(),
  }
}
