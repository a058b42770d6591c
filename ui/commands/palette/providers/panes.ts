import type { Project, ScriptGroup } from '@shared/contract/workspace.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import {
  createPackageShellBinding,
  createProjectShellBinding,
  createShellBindingInstance,
} from '@shared/workspace/pane-binding-factories.ts'
import { pinnedFirst } from '@/model/explorer/scripts-tree.ts'
import type { PaneTarget } from '@/store/workspace/open-pane.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { PaletteGroup, PaletteItem } from '../palette-item.ts'
import { describeScripts, listPaletteProjects, sourceIcon } from './projects.ts'

/** Everything that a pane can show. */
export function buildPaneGroups(store: Velmora, target: PaneTarget): PaletteGroup[] {
  const { explorer } = store.state
  const projects = listPaletteProjects(store).filter(({ id }) => !store.isProjectFolderMissing(id))
  const show = (binding: PaneBinding) => () => store.addBindingToPaneTarget(target, binding)
  const ofGroups = (build: (project: Project, group: ScriptGroup) => PaletteItem[]) =>
    projects.flatMap(project =>
      pinnedFirst(project.scriptGroups, explorer.pinnedGroupIds).flatMap(group => build(project, group)),
    )

  const create = projects.flatMap((project): PaletteItem[] => {
    const { id: projectId, name, path } = project
    const common = { suffix: name, projectId }
    return [
      {
        ...common,
        id: `empty-pane:create:terminal:${projectId}`,
        label: 'Project terminal',
        description: `Open a shell in ${name}`,
        icon: 'i-lucide-terminal',
        fields: { context: `terminal shell project cwd ${name}`, path },
        onSelect: () => show(createShellBindingInstance(createProjectShellBinding(project)))(),
      },
      {
        ...common,
        id: `empty-pane:create:custom-script:${projectId}`,
        label: 'Custom script',
        description: `Create a script in ${name}`,
        icon: 'i-lucide-square-terminal',
        fields: { context: `custom script command shell ${name}`, path },
        onSelect: () => store.createCustomScriptForPaneTarget(target, path),
      },
    ]
  })
  const scripts = ofGroups((project, group) =>
    pinnedFirst(
      describeScripts(store.state, project, group).map(({ scriptId, ...item }) => ({
        ...item,
        id: `empty-pane:script:${scriptId}`,
        onSelect: show({ kind: 'script', scriptId }),
      })),
      explorer.pinnedScriptIds.map(id => `empty-pane:script:${id}`),
    ),
  )
  const packages = ofGroups((project, group) =>
    group.path
      ? [
          {
            id: `empty-pane:package-terminal:${group.id}`,
            label: `${group.label} terminal`,
            description: group.path,
            suffix: project.name,
            icon: sourceIcon(group, 'i-lucide-folder-cog'),
            pinned: explorer.pinnedGroupIds.includes(group.id),
            projectId: project.id,
            fields: { context: `package terminal shell ${group.label}` },
            onSelect: () => show(createShellBindingInstance(createPackageShellBinding(project, group)))(),
          },
        ]
      : [],
  )
  return [
    { id: 'empty-pane-create', label: 'Create', items: create },
    { id: 'empty-pane-scripts', label: 'Scripts', items: scripts },
    { id: 'empty-pane-packages', label: 'Packages', items: packages },
  ]
}
