import type { Project, ScriptGroup } from '@shared/contract/workspace.ts'
import { createProjectShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import { mergeOrder } from '@/model/app/lists.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { useLocateProjectFolder } from '@/store/workspace/locate-project-folder.ts'
import type { PaletteSource } from '../palette-groups.ts'
import type { PaletteGroup, PaletteItem } from '../palette-item.ts'

const SOURCE_ICONS: Record<string, string> = { node: 'i-lucide-package', cargo: 'i-lucide-box' }
const MANAGERS = ['pnpm', 'yarn', 'bun', 'npm']

/** What fetches the packages of a group, if that is known. */
export function getInstallCommand({ sourceType, packageManager, scripts }: ScriptGroup): string | null {
  if (sourceType === 'cargo') return 'cargo fetch'
  if (sourceType !== 'node') return null
  const first = scripts.map(({ command }) => command.split(' ')[0]!).find(word => MANAGERS.includes(word))
  const manager = packageManager ?? first
  return manager ? `${manager} install` : null
}

export const sourceIcon = ({ sourceType }: ScriptGroup, other: string): string =>
  SOURCE_ICONS[sourceType] ?? other

/** In the order of the explorer. */
export function listPaletteProjects({ state }: Velmora): Project[] {
  const projects = new Map(state.data.projects.map(project => [project.id, project]))
  return mergeOrder(state.explorer.projectOrder, [...projects.keys()]).map(id => projects.get(id)!)
}

/** How the scripts of a group are listed and found, whatever choosing one does. */
export function describeScripts(
  { explorer }: Velmora['state'],
  project: Project,
  group: ScriptGroup,
): (Omit<PaletteItem, 'onSelect'> & { scriptId: string })[] {
  const suffix = [project.name, group.label].filter(Boolean).join(' / ')
  return group.scripts.map(({ id, label, command, scriptContent, sourcePath }) => ({
    id: `script:${id}`,
    scriptId: id,
    label,
    description: scriptContent ?? command,
    suffix,
    icon: sourceIcon(group, 'i-lucide-file-cog'),
    pinned: explorer.pinnedScriptIds.includes(id) || explorer.pinnedGroupIds.includes(group.id),
    projectId: project.id,
    fields: { context: `${group.label} ${label}`, path: sourcePath, command },
  }))
}

/** The scripts of every project, by themselves and inside their packages and projects. */
export function buildProjectGroups({ store }: PaletteSource): PaletteGroup[] {
  const { explorer } = store.state
  const ordered = listPaletteProjects(store)
  const projects = ordered.filter(({ id }) => !store.isProjectFolderMissing(id))
  const missing = ordered.filter(({ id }) => store.isProjectFolderMissing(id))

  const scriptItems = (project: Project, group: ScriptGroup): PaletteItem[] =>
    describeScripts(store.state, project, group).map(({ scriptId, ...item }) => ({
      ...item,
      onSelect: () => store.openScriptInDedicatedTab(scriptId),
    }))
  const packageItem = (project: Project, group: ScriptGroup): PaletteItem => ({
    id: `package:${group.id}`,
    label: group.label,
    description: group.path,
    suffix: project.name,
    icon: sourceIcon(group, 'i-lucide-folder-cog'),
    projectId: project.id,
    pinned: explorer.pinnedGroupIds.includes(group.id),
    placeholder: `Search scripts in ${group.label}`,
    disabled: !group.scripts.length,
    children: scriptItems(project, group),
  })
  function installItem(project: Project, group: ScriptGroup): PaletteItem[] {
    const command = getInstallCommand(group)
    if (!command) return []
    const name = `Install ${group.label} dependencies`
    return [
      {
        id: `install:${group.id}`,
        label: 'Install dependencies',
        description: command,
        suffix: [project.name, group.label].filter(Boolean).join(' / '),
        icon: 'i-lucide-download',
        projectId: project.id,
        fields: { context: `install ${command} ${project.name} ${group.label}` },
        onSelect: () => store.openCustomScriptInDedicatedTab({ name, command, cwd: group.path }),
      },
    ]
  }

  const terminals = projects.map((project): PaletteItem => ({
    id: `terminal:${project.id}`,
    label: 'New terminal',
    description: project.path,
    suffix: project.name,
    icon: 'i-lucide-terminal',
    projectId: project.id,
    fields: { context: `open terminal shell ${project.name}` },
    onSelect: () => store.openShellInNewDedicatedTab(createProjectShellBinding(project)),
  }))
  const adders = projects.map(({ id, name, path }): PaletteItem => ({
    id: `add-project-script:${id}`,
    label: 'Add script…',
    suffix: name,
    icon: 'i-lucide-plus',
    projectId: id,
    fields: { context: `new custom script ${name}`, path },
    onSelect: () => store.createProjectScript(id),
  }))
  const all = <T>(build: (project: Project, group: ScriptGroup) => T[]) =>
    projects.flatMap(project => project.scriptGroups.flatMap(group => build(project, group)))
  const locate = missing.map(({ id, name, path }): PaletteItem => ({
    id: `system:locate-folder:${id}`,
    label: `Locate folder: ${name}`,
    description: path,
    icon: 'i-lucide-folder-search',
    fields: { context: `project folder missing moved locate ${name}` },
    onSelect: () => useLocateProjectFolder().locate(id),
  }))
  return [
    { id: 'scripts', label: 'Scripts', items: [...all(scriptItems), ...adders] },
    { id: 'terminals', label: 'Terminals', items: terminals },
    { id: 'install', label: 'Install dependencies', items: all(installItem) },
    { id: 'packages', label: 'Packages', items: all((project, group) => [packageItem(project, group)]) },
    {
      id: 'projects',
      label: 'Projects',
      items: [
        ...projects.map(project => {
          const count = project.scriptGroups.length
          return {
            id: `project:${project.id}`,
            label: project.name,
            description: project.path,
            suffix: `${count} ${count === 1 ? 'package' : 'packages'}`,
            icon: 'i-lucide-folder',
            projectId: project.id,
            placeholder: `Search packages in ${project.name}`,
            disabled: !count,
            children: project.scriptGroups.map(group => packageItem(project, group)),
          }
        }),
        ...locate,
      ],
    },
  ]
}
