/*
 * Builds the command palette's items for projects: running their scripts, browsing their packages,
 * installing dependencies, opening settings and locating missing folders. All but the last start
 * from `listPresentProjects`, and the groups within a project are sorted by `listScriptGroups`.
 * The items of scripts are computed per store and project by `scriptsOf`, and the same objects
 * serve the flat list, the packages and, through the packages, the projects. Choosing an item
 * passes an id or a command on to the store; nothing is run while the items are built.
 */
import type { Project, ProjectScript, ScriptGroup } from '@shared/contract/workspace.ts'
import { toRaw } from 'vue'
import { scriptGroupIcon, sortScriptGroups } from '@/model/explorer/script-group-order.ts'
import { pinnedFirst } from '@/model/explorer/scripts-tree.ts'
import { computedEach } from '@/store/app/computed-each.ts'
import { isLocalDesktopHost } from '@/store/app/open-local.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { canManageScripts } from '@/store/mobile/remote-permissions.ts'
import { findWorktreeHere } from '@/store/workspace/panes/bind-here.ts'
import { useLocateProjectFolder } from '@/store/workspace/projects/locate-project-folder.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { buildSystemPaletteItem, type CommandPaletteItem, type PaletteSource } from '../palette-item.ts'

/**
 * Programs that reveal a group's package manager when a script's command starts with them. Only
 * membership is tested, so the order has no effect.
 */
const MANAGERS = ['pnpm', 'yarn', 'bun', 'npm']

/** Returns the command that installs the packages needed by a group of scripts. Null if it isn't known. */
function getInstallCommand({ sourceType, packageManager, scripts }: ScriptGroup): string | null {
  // The source decides before any script is looked at. Sources other than Cargo and Node end in
  // null, and `buildInstallItems` then makes no item.
  if (sourceType === 'cargo') return 'cargo fetch'
  if (sourceType !== 'node') return null
  // The program is the text before the first space, so `pnpm run build` gives `pnpm`. Splitting
  // yields at least one part even for an empty command, which is why the `!` holds.
  const programOf = ({ command }: ProjectScript) => command.split(' ')[0]!
  // The scripts are only searched if the group names no package manager. With the commands `node
  // a.js` and `yarn test`, the second is the first match, and the result is `yarn install`.
  // Without a match, `manager` stays undefined and the function returns null.
  const first = packageManager ? undefined : scripts.find(script => MANAGERS.includes(programOf(script)))
  const manager = packageManager ?? (first && programOf(first))
  return manager ? `${manager} install` : null
}

/**
 * Leaves out projects whose folder is missing, because their scripts and install commands would
 * have no folder to run in. `buildProjectItems` lists those projects separately, to locate them.
 */
export function listPresentProjects(store: Velmora): Project[] {
  return orderedProjects(store).filter(({ id }) => !store.isProjectFolderMissing(id))
}
export function listScriptGroups({ state }: Velmora, { path, scriptGroups }: Project): ScriptGroup[] {
  return sortScriptGroups(path, scriptGroups, state.explorer.pinnedGroupIds)
}

/**
 * Empty parts are dropped together with their separator: `app` and `web` give `app / web`, but an
 * empty label gives just `app`.
 */
const placeOf = ({ name }: Project, { label }: ScriptGroup) => [name, label].filter(Boolean).join(' / ')
/** Removes the last word of a name such as "web package", so that it is also found as "web". */
const stripPackageWordSuffix = (label: string) => label.replace(/\s+(package|crate|workspace|project)$/i, '')

/** Builds the items for a group of scripts. `choose` decides what happens when one is chosen. */
export function buildGroupScripts(
  { state }: Velmora,
  project: Project,
  group: ScriptGroup,
  choose: (script: ProjectScript) => Pick<CommandPaletteItem, 'id' | 'onSelect'>,
): CommandPaletteItem[] {
  // A script is marked as pinned if it or its whole group is pinned. For the order within the
  // group, only the pinned scripts are passed on, because a pinned group would favour all of its
  // scripts alike.
  const { pinnedGroupIds, pinnedScriptIds } = state.explorer
  return pinnedFirst(group.scripts, pinnedScriptIds).map(script => ({
    ...choose(script),
    kind: 'script',
    label: script.label,
    description: script.scriptContent ?? script.command,
    suffix: placeOf(project, group),
    icon: scriptGroupIcon(script.sourceType),
    paneOpen: true,
    pinned: pinnedScriptIds.includes(script.id) || pinnedGroupIds.includes(group.id),
    search: {
      projectId: project.id,
      fields: {
        context: `${stripPackageWordSuffix(group.label)} ${script.label}`,
        project: project.name,
        group: group.label,
        path: script.sourcePath,
        command: script.command,
        cwd: script.cwd,
      },
    },
  }))
}

/**
 * The items of one project's scripts, by the id of their group.
 */
type ScriptItems = ReadonlyMap<string, CommandPaletteItem[]>
/**
 * One function per store. The functions refer to their store themselves, but a WeakMap's values
 * don't keep its keys alive, so a store that is no longer used can still be collected.
 */
const scriptItems = new WeakMap<Velmora, (project: Project) => ScriptItems>()
/**
 * Returns the items for a group of scripts. They are cached, because there may be thousands, and three groups of the palette list
 * them.
 */
function scriptsOf(store: Velmora, project: Project, group: ScriptGroup): CommandPaletteItem[] {
  let itemsOf = scriptItems.get(store)
  if (!itemsOf) {
    const worktreeOf = computedEach((project: Project) => findWorktreeHere(store, project))
    itemsOf = computedEach((listed: Project): ScriptItems => {
      // `toRaw` avoids that all scripts are tracked. It isn't needed, because a changed project is a new object.
      const known = toRaw(listed)
      // The item's id depends on the script alone. It is therefore the same in the flat list and
      // below a package or project.
      const choose = ({ id }: ProjectScript) => ({
        id: `script:${id}`,
        onSelect: () => store.openScriptInDedicatedTab(id),
      })
      // The worktree found for the project is added to each suffix, so `app / web` becomes `app /
      // web · fix-login`. Without a worktree, the items stay as they were built.
      const worktree = worktreeOf(known)
      const build = (group: ScriptGroup) =>
        buildGroupScripts(store, known, group, choose).map(item =>
          worktree ? { ...item, suffix: `${item.suffix} · ${worktree}` } : item,
        )
      // All groups of the project are built together, even if only one was asked for. They are
      // kept by id, so a lookup doesn't depend on how `listScriptGroups` sorts them.
      return new Map(known.scriptGroups.map(group => [group.id, build(group)]))
    })
    scriptItems.set(store, itemsOf)
  }
  // A group that the project doesn't contain gives an empty list instead of undefined, so callers
  // can spread or nest the result directly.
  return itemsOf(project).get(group.id) ?? []
}
/**
 * The children are the items from `scriptsOf`, not copies, so nesting them below a package adds no
 * new script items. A group without scripts stays visible, but is disabled.
 */
const packageItem = (store: Velmora, project: Project, group: ScriptGroup): CommandPaletteItem => ({
  id: `package:${group.id}`,
  kind: 'package',
  label: group.label,
  description: group.path,
  suffix: project.name,
  icon: scriptGroupIcon(group.sourceType),
  pinned: store.state.explorer.pinnedGroupIds.includes(group.id),
  placeholder: `Search scripts in ${group.label}`,
  disabled: !group.scripts.length,
  children: scriptsOf(store, project, group),
  search: { projectId: project.id, fields: { project: project.name, path: group.path } },
})
/**
 * Joins the results in the order of projects, and of groups within each. `build` can return an
 * empty list to leave a group out.
 */
const ofAllGroups = (
  store: Velmora,
  build: (project: Project, group: ScriptGroup) => CommandPaletteItem[],
): CommandPaletteItem[] =>
  listPresentProjects(store).flatMap(project =>
    listScriptGroups(store, project).flatMap(group => build(project, group)),
  )

export function buildScriptItems({ store }: PaletteSource): CommandPaletteItem[] {
  // Without the permission to manage scripts, only the items for adding a script disappear.
  // Existing scripts are still listed.
  const projects = canManageScripts(store.state.settings) ? listPresentProjects(store) : []
  const adders = projects.map(({ id, name, path }): CommandPaletteItem => ({
    id: `add-project-script:${id}`,
    kind: 'script',
    label: 'Add script…',
    suffix: name,
    icon: 'i-lucide-plus',
    search: {
      projectId: id,
      fields: { description: path, context: `new custom script ${name}`, project: name },
    },
    onSelect: () => store.createProjectScript(id),
  }))
  return [...ofAllGroups(store, (project, group) => scriptsOf(store, project, group)), ...adders]
}
export function buildPackageItems({ store }: PaletteSource): CommandPaletteItem[] {
  return ofAllGroups(store, (project, group) => [packageItem(store, project, group)])
}
export function buildInstallItems({ store }: PaletteSource): CommandPaletteItem[] {
  return ofAllGroups(store, (project, group) => {
    // The command is worked out here and kept by the item, so the description shows exactly what
    // will be run.
    const command = getInstallCommand(group)
    if (!command) return []
    const { label, path } = group
    return [
      {
        id: `install:${group.id}`,
        kind: 'install',
        label: 'Install dependencies',
        description: command,
        suffix: placeOf(project, group),
        icon: 'i-lucide-download',
        paneOpen: true,
        search: {
          projectId: project.id,
          fields: {
            label: `Install dependencies ${label}`,
            context: `install ${command.split(' ')[0]} ${project.name} ${label}`,
            project: project.name,
            group: label,
            path,
          },
        },
        // Runs in the group's folder and not in the project's, because a project can have several
        // groups with different package managers.
        onSelect: () =>
          store.openCustomScriptInDedicatedTab({
            name: `Install ${label} dependencies`,
            command,
            cwd: path,
          }),
      },
    ]
  })
}
export function buildProjectItems({ store }: PaletteSource): CommandPaletteItem[] {
  const present = listPresentProjects(store).map((project): CommandPaletteItem => {
    // What the palette calls packages are the script groups. One gives `1 package`; none gives `0
    // packages` and a disabled item.
    const count = project.scriptGroups.length
    return {
      id: `project:${project.id}`,
      kind: 'project',
      label: project.name,
      description: project.path,
      suffix: `${count} ${count === 1 ? 'package' : 'packages'}`,
      icon: 'i-lucide-folder',
      placeholder: `Search packages in ${project.name}`,
      disabled: !count,
      children: listScriptGroups(store, project).map(group => packageItem(store, project, group)),
      search: { projectId: project.id },
    }
  })
  const settings = listPresentProjects(store).map(({ id, name }) =>
    buildSystemPaletteItem({
      id: `project-settings:${id}`,
      label: 'Project settings',
      suffix: name,
      icon: 'settings-2',
      keywords: `notifications script scanning logo ${name}`,
      projectId: id,
      onlyFor: 'settings',
      onSelect: () => store.openProjectNotifications(id),
    }),
  )
  // Reads the projects from the state, because `listPresentProjects` leaves out exactly the ones
  // that are wanted here. On any other kind of host the list is empty, so nothing offers to locate
  // a folder.
  const missing = isLocalDesktopHost()
    ? store.state.data.projects.filter(({ id }) => store.isProjectFolderMissing(id))
    : []
  const locate = missing.map(({ id, name, path }) =>
    buildSystemPaletteItem({
      id: `locate-folder:${id}`,
      label: `Locate folder: ${name}`,
      description: path,
      icon: 'folder-search',
      keywords: `project folder missing moved locate ${name} ${path}`,
      onSelect: () => useLocateProjectFolder().locate(id),
    }),
  )
  return [...present, ...settings, ...locate]
}
