/*
 * Turns panes into a form that doesn't depend on one project, and back into panes of a given
 * project. On the way in, folders become relative and a script's id is replaced by a JSON text
 * that describes its place. On the way out, folders are joined to the new project's path, and
 * scripts, groups and automations are searched there. What isn't found becomes an unresolved pane
 * with a hint, and for scripts that hint is enough to search again later.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { AppData, Project } from '@shared/contract/workspace.ts'
import { getRelativePath } from '@shared/paths.ts'
import {
  createAiBinding,
  createAutomationBinding,
  createBrowserBinding,
  createGitCommitBinding,
  createGitCommitGraphBinding,
  createPackageShellBinding,
  createProjectShellBinding,
  createScriptBinding,
  createShellBindingInstance,
  createTaskBoardBinding,
  createUnresolvedBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding, ScriptBinding, UnresolvedBinding } from '@shared/workspace/pane-binding-types.ts'
import { findBindingProject } from './binding-project.ts'

// In a template, folders are relative to the project, and scripts are stored by their name. So its panes can be restored in any
// project.

interface ScriptPlace {
  /** Folder and kind of the file that contains the script, as in the script's id. */
  group: string
  /**
   * The script's label. No search accepts a script with another one.
   */
  name: string
  /**
   * The script's `sourceName`: the package's name, or the path of its file if it has none.
   */
  source?: string
}
type Hint = UnresolvedBinding['hint']

/**
 * The result is still a script binding, but its `scriptId` holds JSON instead of an id. A script
 * `test` in the group `p1:node:packages/a` of project `p1` gets the group "node:packages/a", which
 * can be put behind any other project's id.
 */
function templateScript(project: Project | null, { scriptId }: ScriptBinding): ScriptBinding {
  for (const group of project?.scriptGroups ?? []) {
    const script = group.scripts.find(({ id }) => id === scriptId)
    if (!script) continue
    const place: ScriptPlace = {
      group: group.id.replace(`${project!.id}:`, ''),
      name: script.label,
      source: script.sourceName,
    }
    return createScriptBinding(JSON.stringify(place))
  }
  // The script or its project is gone. Empty names keep the JSON valid and lead to a placeholder
  // without a hint.
  return createScriptBinding(JSON.stringify({ group: '', name: '' } satisfies ScriptPlace))
}
function readScriptPlace(text: string): ScriptPlace {
  try {
    return JSON.parse(text) as ScriptPlace
  } catch {
    return { group: '', name: '' }
  }
}

/** Returns a pane in the form that it has in a template. Null if it can't be restored from one. */
export function toTemplateBinding(projects: readonly Project[], binding: PaneBinding): PaneBinding | null {
  const project = findBindingProject(projects, binding)
  // A folder without a project, or without a relative path in it, becomes empty, which later means
  // the project's own folder.
  const way = (folder: string) => (project && getRelativePath(folder, project.path)) ?? ''
  switch (binding.kind) {
    case 'script':
      return templateScript(project, binding)
    case 'shell': {
      const { scope, projectId, groupId, label, cwd } = binding
      return { kind: 'shell', scope, projectId, groupId, label, cwd: way(cwd) }
    }
    case 'customScript': {
      const { envId: _env, ...command } = binding
      // Panes with a purpose are left out of templates. The others lose `envId`.
      return binding.purpose ? null : { ...command, cwd: way(binding.cwd) }
    }
    case 'ai': {
      const { threadTabs: _tabs, threadContexts: _contexts, ...settings } = binding
      // The settings stay, but the thread with its tabs and contexts doesn't, so the restored pane
      // begins without one.
      return { ...settings, cwd: way(binding.cwd), threadId: null }
    }
    case 'task':
      return binding.taskId ? binding : null
    default:
      // A `projectId` is kept here on purpose: `fromTemplateBinding` compares it to see if the
      // template comes from the same project.
      return 'cwd' in binding ? { ...binding, cwd: way(binding.cwd) } : binding
  }
}

function findScript(project: Project, { group, name, source }: ScriptPlace): PaneBinding {
  const groups = project.scriptGroups
  const named = (wanted: (typeof groups)[number] | undefined) =>
    wanted?.scripts.find(({ label }) => label === name)
  // Goes from the strictest match to the loosest: the same group and name, then the same name and
  // source in any group, then the first script with that name. So `test` from `packages/a` is
  // still found in a project that has it only at the top.
  const found =
    named(groups.find(({ id }) => id === `${project.id}:${group}`)) ??
    groups
      .flatMap(({ scripts }) => scripts)
      .find(script => script.label === name && script.sourceName === source) ??
    groups.map(named).find(script => script)
  if (found) return createScriptBinding(found.id)
  return createUnresolvedBinding(project.id, 'script', {
    ...(name && { scriptName: name }),
    ...(source && { packageName: source }),
  })
}

/** Restores a pane of a template in a project. If something is missing there, the result is a placeholder that says what. */
export function fromTemplateBinding(
  binding: PaneBinding,
  project: Project,
  { data, agentId }: { data: AppData; agentId: string },
): PaneBinding {
  const missing = (kind: UnresolvedBinding['originalKind'], hint: Hint) =>
    createUnresolvedBinding(project.id, kind, hint)
  // A folder that this project lacks is replaced by the project's own, so the pane can still open.
  // With the project in `/p`, "packages/a" gives `/p/packages/a` if that exists, else `/p`.
  const folder = (way: string) => {
    const path = way ? join(project.path, way) : project.path
    return existsSync(path) ? path : project.path
  }
  /** True if the template was made in the same project. Some panes show things that exist nowhere else. */
  const isOwn = 'projectId' in binding && binding.projectId === project.id

  // There is no default, so with strict checks TypeScript reports a new kind of pane that isn't
  // handled here.
  switch (binding.kind) {
    case 'script':
      return findScript(project, readScriptPlace(binding.scriptId))
    case 'shell': {
      if (binding.scope === 'project')
        return createShellBindingInstance({
          ...createProjectShellBinding(project),
          cwd: folder(binding.cwd),
        })
      // `folder` would be wrong here: for a missing folder it returns the project's own, and a
      // group at the top would match by mistake.
      const path = join(project.path, binding.cwd)
      // The path goes first because labels may repeat, as when two parts of a build are both
      // called "web".
      const group =
        project.scriptGroups.find(known => known.path === path) ??
        project.scriptGroups.find(({ label }) => label === binding.label)
      return group
        ? createShellBindingInstance(createPackageShellBinding(project, group))
        : missing('shell', { label: binding.label, packageName: binding.label })
    }
    case 'customScript':
      return { ...binding, cwd: folder(binding.cwd) }
    case 'ai': {
      const { provider, followsDefaultProvider, cwd, target } = binding
      // The agent's permissions aren't copied, because the person gave them only to the original thread.
      const { model, effort, speed, mode, extendedContext } = binding
      // A pane that follows the default takes the agent that is the default now, not the one
      // stored in the template.
      const agent = followsDefaultProvider ? { provider: agentId, followsDefaultProvider } : { provider }
      return createAiBinding(agent, folder(cwd), `AI · ${project.name}`, undefined, {
        model,
        effort,
        speed,
        mode,
        extendedContext,
        target,
        projectRootPath: target === 'newWorktree' ? project.path : null,
      })
    }
    case 'gitCommit':
      return createGitCommitBinding(project.id, folder(binding.cwd), `Git · ${project.name}`)
    case 'gitCommitGraph':
      return createGitCommitGraphBinding(project.id, folder(binding.cwd), `Git Tree · ${project.name}`)
    case 'gitFileHistory':
    // A file at the same place is enough in another project. In its own project the pane is
    // restored even if the file is gone, since its history may still be of use.
    case 'gitBlame':
      return isOwn || existsSync(join(folder(binding.cwd), binding.path))
        ? { ...binding, projectId: project.id, cwd: folder(binding.cwd) }
        : missing(binding.kind, { label: binding.label })
    case 'gitCommitDiff':
    case 'gitRefDiff':
    case 'pullRequest':
    case 'pullRequestDiff':
      // Commits, refs and pull requests of one project mean nothing in another, so a matching
      // folder isn't enough.
      return isOwn
        ? { ...binding, cwd: folder(binding.cwd) }
        : missing(binding.kind, { label: binding.label })
    case 'task':
      return isOwn ? binding : missing('task', { label: binding.label })
    case 'gitWorktree':
      // The worktree may have been removed since the template was made, even in the same project.
      return isOwn && existsSync(binding.worktreePath)
        ? binding
        : missing('gitWorktree', { label: binding.label })
    case 'automation': {
      const known = data.automations.filter(({ projectId }) => projectId === project.id)
      // The id only fits in the project where the template was made. Elsewhere an automation with
      // the same name takes its place.
      const found =
        known.find(({ id }) => id === binding.automationId) ??
        known.find(({ name }) => name === binding.label)
      return found
        ? createAutomationBinding(found.id, project.id, found.name)
        : missing('automation', { automationName: binding.label })
    }
    case 'taskBoard':
      return createTaskBoardBinding(project.id, project.name)
    case 'libraryContent':
    case 'extension':
      // Only a pane that was tied to a project is tied to the new one.
      return binding.projectId ? { ...binding, projectId: project.id } : binding
    case 'browser':
      return createBrowserBinding(binding.url, binding.label)
    case 'artifact':
      return binding
    case 'unresolvedBinding': {
      const { scriptName, packageName } = binding.hint
      // A missing script gets another chance, because this project may have it. The hint has no
      // group, so the search goes by source and name.
      return binding.originalKind === 'script' && scriptName
        ? findScript(project, { group: '', name: scriptName, source: packageName })
        : { ...binding, projectId: project.id }
    }
  }
}
