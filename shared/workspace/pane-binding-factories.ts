/*
 * Creates the bindings that tell a pane what to show, one function for each kind. The functions
 * set `kind` themselves, fill in defaults and create the ids that tell instances apart, such as
 * those of threads, browsers and extension panes. Most optional fields are left out when they are
 * empty rather than stored as undefined, which keeps stored layouts small and equal bindings
 * alike. They trust the types of their arguments, so stored data must be checked before it is
 * passed in.
 */
import type { Project, ScriptGroup } from '../contract/workspace.ts'
import { createLayoutNodeId, createThreadId } from '../ids.ts'
import { dropAbsentFields } from '../value-coercers.ts'
import type {
  AiBinding,
  ArtifactBinding,
  AutomationBinding,
  BrowserBinding,
  CustomScriptBinding,
  ExtensionBinding,
  GitBlameBinding,
  GitCommitBinding,
  GitCommitDiffBinding,
  GitCommitGraphBinding,
  GitFileHistoryBinding,
  GitRefDiffBinding,
  GitWorktreeBinding,
  LibraryContentBinding,
  PullRequestBinding,
  ScriptBinding,
  ShellBinding,
  TaskBinding,
  TaskBoardBinding,
  UnresolvedBinding,
} from './pane-binding-types.ts'
import { formatTaskBoardLabel } from './pane-binding-texts.ts'

export type FieldsOf<Binding> = Omit<Binding, 'kind'>

export function createScriptBinding(scriptId: string): ScriptBinding {
  return { kind: 'script', scriptId }
}
export function createShellBinding(fields: FieldsOf<ShellBinding>): ShellBinding {
  // The fields must not carry a kind of their own, because the spread comes last and would replace
  // this one.
  return { kind: 'shell', ...fields }
}
export function createProjectShellBinding(project: Pick<Project, 'id' | 'name' | 'path'>): ShellBinding {
  const { id, name, path } = project
  // `groupId` is null because the terminal belongs to the project itself and starts in its root
  // folder.
  return { kind: 'shell', scope: 'project', projectId: id, groupId: null, label: name, cwd: path }
}
export function createPackageShellBinding(
  project: Pick<Project, 'id'>,
  group: Pick<ScriptGroup, 'id' | 'label' | 'path'>,
): ShellBinding {
  const { id, label, path } = group
  // The label and folder come from the group; the project gives only its id.
  return { kind: 'shell', scope: 'package', projectId: project.id, groupId: id, label, cwd: path }
}
/** Another terminal at the same place. */
export function createShellBindingInstance(binding: FieldsOf<ShellBinding>): ShellBinding {
  // Picks the fields one by one, so an `instanceId` on the given binding isn't carried over to the
  // new terminal.
  const { scope, projectId, groupId, label, cwd } = binding
  // Terminals at the same place are numbered in the order of these ids.
  const instanceId = `${Date.now()}-${createThreadId()}`
  // The time comes first in the id, so ids sort by creation, and the thread id keeps two made in
  // the same millisecond apart.
  return { kind: 'shell', scope, projectId, groupId, label, cwd, instanceId }
}
export function createCustomScriptBinding(
  fields: Omit<FieldsOf<CustomScriptBinding>, 'command'> & { command?: string },
): CustomScriptBinding {
  // `command` follows the spread, so an undefined one in the fields also ends up as an empty text.
  return { kind: 'customScript', ...fields, command: fields.command ?? '' }
}

export type AiBindingOptions = Partial<
  Pick<
    AiBinding,
    | 'target'
    | 'projectRootPath'
    | 'threadTabs'
    | 'model'
    | 'effort'
    | 'speed'
    | 'mode'
    | 'permissionMode'
    | 'extendedContext'
  >
>
/** An agent, and whether the pane follows the setting for the default agent. */
export type AiPaneAgent = string | Pick<AiBinding, 'provider' | 'followsDefaultProvider'>

/** Creates an AI binding, with a new thread unless one is given. */
export function createAiBinding(
  agent: AiPaneAgent,
  cwd: string,
  label: string,
  threadId: string | null = createThreadId(),
  { target = 'local', projectRootPath = null, ...chosen }: AiBindingOptions = {},
): AiBinding {
  // An agent given as a plain string doesn't follow the default setting, so the flag is undefined
  // and is left out below.
  const { provider, followsDefaultProvider } = typeof agent === 'string' ? { provider: agent } : agent
  // Leaving out `threadId` creates a new thread on each call, while passing null makes a binding
  // without one. `target` and `projectRootPath` are present in every result; the other options are
  // added only when chosen.
  return {
    kind: 'ai',
    provider,
    ...(followsDefaultProvider && { followsDefaultProvider }),
    cwd,
    label,
    target,
    projectRootPath,
    threadId,
    ...dropAbsentFields(chosen),
  }
}

export function createGitCommitBinding(projectId: string, cwd: string, label: string): GitCommitBinding {
  return { kind: 'gitCommit', projectId, cwd, label }
}
export function createGitCommitDiffBinding(
  projectId: string,
  cwd: string,
  label: string,
  commitSha: string,
  path?: string | null,
): GitCommitDiffBinding {
  // A null or empty path leaves the field out, so the binding then stands for the whole commit.
  return { kind: 'gitCommitDiff', projectId, cwd, label, commitSha, ...(path && { path }) }
}
export function createGitCommitGraphBinding(
  projectId: string,
  cwd: string,
  label: string,
  branchMode: GitCommitGraphBinding['branchMode'] = 'auto',
  branchRefs: readonly string[] = [],
): GitCommitGraphBinding {
  // Copies the list, so later changes to the caller's array don't reach the binding.
  return { kind: 'gitCommitGraph', projectId, cwd, label, branchMode, branchRefs: [...branchRefs] }
}
/** Compares two branches. Without `mergeBase`, changes of the base since they split are included. */
export function createGitRefDiffBinding(
  projectId: string,
  cwd: string,
  label: string,
  refs: { baseRef: string; headRef: string; mergeBase?: boolean; path?: string | null },
): GitRefDiffBinding {
  // `mergeBase` is on unless it is turned off explicitly. Unlike in the commit diff, a missing
  // path is stored as null.
  const { baseRef, headRef, mergeBase = true, path = null } = refs
  return { kind: 'gitRefDiff', projectId, cwd, label, baseRef, headRef, mergeBase, path }
}
export function createGitFileHistoryBinding(
  projectId: string,
  cwd: string,
  label: string,
  path: string,
): GitFileHistoryBinding {
  return { kind: 'gitFileHistory', projectId, cwd, label, path }
}
export function createGitBlameBinding(
  projectId: string,
  cwd: string,
  label: string,
  path: string,
  rev: string | null = null,
): GitBlameBinding {
  // `rev` is null when the caller names no revision.
  return { kind: 'gitBlame', projectId, cwd, label, path, rev }
}
export function createGitWorktreeBinding(
  projectId: string,
  projectRootPath: string,
  worktreePath: string,
  label: string,
): GitWorktreeBinding {
  return { kind: 'gitWorktree', projectId, projectRootPath, worktreePath, label }
}

export function createAutomationBinding(
  automationId: string,
  projectId: string,
  label: string,
): AutomationBinding {
  // The automation's id comes before the project's here, unlike in most functions of this file;
  // both are strings, so the compiler doesn't notice a swap.
  return { kind: 'automation', automationId, projectId, label }
}
export function createLibraryContentBinding(fields: FieldsOf<LibraryContentBinding>): LibraryContentBinding {
  return { kind: 'libraryContent', ...fields }
}
export function createPullRequestBinding(fields: FieldsOf<PullRequestBinding>): PullRequestBinding {
  return { kind: 'pullRequest', ...fields }
}
export function createTaskBinding(projectId: string, taskId: string, label: string): TaskBinding {
  return { kind: 'task', projectId, taskId, label }
}
/** The binding for a pane in which a new task is written. The task is created later. */
export function createDraftTaskBinding(projectId: string, draftId: string): TaskBinding {
  // `taskId` stays null until the task exists; until then `draftId` alone identifies the pane's
  // content. `normalizeTaskBinding` accepts such a binding only with a draft id.
  return { kind: 'task', projectId, taskId: null, draftId, label: 'New task' }
}
export function createTaskBoardBinding(projectId: string, projectName?: string): TaskBoardBinding {
  return { kind: 'taskBoard', projectId, label: formatTaskBoardLabel(projectName) }
}
export function createBrowserBinding(url = '', label?: string): BrowserBinding {
  // Each call creates a new `browserId`, even for the same address, so two browser panes never
  // share one by accident. To restore a stored pane, its old id must be put back afterwards.
  return { kind: 'browser', browserId: createLayoutNodeId('browser'), url, ...(label && { label }) }
}
export function createArtifactBinding(artifactId: string, label?: string): ArtifactBinding {
  return { kind: 'artifact', artifactId, ...(label && { label }) }
}
/** Each pane of an extension has its own id, which stays the same when the pane is moved. */
export function createExtensionBinding({
  extensionId,
  paneId,
  projectId,
}: Omit<FieldsOf<ExtensionBinding>, 'instanceId'>): ExtensionBinding {
  // The id is created here and can't be passed in, which the parameter type enforces. Moving a
  // pane must therefore reuse its binding instead of creating another.
  const instanceId = createLayoutNodeId('extension')
  return { kind: 'extension', extensionId, paneId, instanceId, ...(projectId && { projectId }) }
}
export function createUnresolvedBinding(
  projectId: string,
  originalKind: UnresolvedBinding['originalKind'],
  hint: UnresolvedBinding['hint'],
): UnresolvedBinding {
  // Copies the hint, so the placeholder doesn't share it with the caller.
  return { kind: 'unresolvedBinding', projectId, originalKind, hint: { ...hint } }
}
