// For a new kind of pane, `npm run check` names its missing entries: in `pane-kinds.ts`, in the page's `pane-components.ts` and
// in the backend's `template-bindings.ts`. It also needs a way to open it, such as in `ui/commands/palette/providers/panes.ts`.
import type { ForgeRef } from '../forge-refs.ts'

/** The content of a pane. Optional fields without a value are missing. */
export type PaneBinding =
  | ScriptBinding
  | ShellBinding
  | CustomScriptBinding
  | AiBinding
  | GitCommitBinding
  | GitCommitDiffBinding
  | GitCommitGraphBinding
  | GitRefDiffBinding
  | GitFileHistoryBinding
  | GitBlameBinding
  | GitWorktreeBinding
  | AutomationBinding
  | LibraryContentBinding
  | PullRequestBinding
  | PullRequestDiffBinding
  | TaskBinding
  | TaskBoardBinding
  | BrowserBinding
  | ArtifactBinding
  | ExtensionBinding
  | UnresolvedBinding

export type PaneBindingKind = PaneBinding['kind']
export type BindingOf<K extends PaneBindingKind> = Extract<PaneBinding, { kind: K }>

export interface ScriptBinding {
  kind: 'script'
  scriptId: string
  /** An environment other than the local one. */
  envId?: string
  /** Set if and only if `envId` is. */
  envRootPath?: string | null
}

export interface ShellBinding {
  kind: 'shell'
  scope: 'project' | 'package'
  projectId: string
  groupId: string | null
  label: string
  cwd: string
  /** Distinguishes several terminals at the same place. */
  instanceId?: string
  envId?: string
}

export interface CustomScriptBinding {
  kind: 'customScript'
  name?: string
  command: string
  cwd: string
  envId?: string
  /** A program that is started without a shell, with `args` and `env`. */
  program?: string
  args?: string[]
  env?: Record<string, string>
  purpose?: { kind: 'agentLogin'; agentId: string; methodId: string }
}

export interface AiThreadContext {
  cwd: string
  provider: string
  projectRootPath: string | null
}
export interface AiBinding {
  kind: 'ai'
  provider: string
  followsDefaultProvider?: true
  cwd: string
  label: string
  target: 'local' | 'newWorktree'
  projectRootPath: string | null
  threadId: string | null
  threadTabs?: string[]
  threadContexts?: Record<string, AiThreadContext>
  model?: string
  effort?: string
  speed?: string
  mode?: 'agent' | 'plan'
  permissionMode?: string
  extendedContext?: boolean
}

interface GitLocation {
  projectId: string
  cwd: string
  label: string
}
export interface GitCommitBinding extends GitLocation {
  kind: 'gitCommit'
}
export interface GitCommitDiffBinding extends GitLocation {
  kind: 'gitCommitDiff'
  commitSha: string
  path?: string
}
export interface GitCommitGraphBinding extends GitLocation {
  kind: 'gitCommitGraph'
  branchMode: 'auto' | 'manual'
  branchRefs: string[]
}
export interface GitRefDiffBinding extends GitLocation {
  kind: 'gitRefDiff'
  baseRef: string
  headRef: string
  mergeBase: boolean
  path: string | null
}
export interface GitFileHistoryBinding extends GitLocation {
  kind: 'gitFileHistory'
  path: string
}
export interface GitBlameBinding extends GitLocation {
  kind: 'gitBlame'
  path: string
  /** Null stands for the working tree. */
  rev: string | null
}
export interface GitWorktreeBinding {
  kind: 'gitWorktree'
  projectId: string
  projectRootPath: string
  worktreePath: string
  label: string
}

export interface AutomationBinding {
  kind: 'automation'
  automationId: string
  projectId: string
  label: string
}
export interface LibraryContentBinding {
  kind: 'libraryContent'
  projectId: string | null
  filter: { type: string; [field: string]: unknown }
  label: string
  listSize?: number
  selectedArtifactId?: string
}

interface PullRequestLocation extends GitLocation, Partial<ForgeRef> {
  repoFullName: string
  number: number
}
export interface PullRequestBinding extends PullRequestLocation {
  kind: 'pullRequest'
}
export interface PullRequestDiffBinding extends PullRequestLocation {
  kind: 'pullRequestDiff'
  path: string | null
}

/** A task. With `draftId` it hasn't been created yet. */
export interface TaskBinding {
  kind: 'task'
  projectId: string
  taskId: string | null
  draftId?: string
  label: string
}
export interface TaskBoardBinding {
  kind: 'taskBoard'
  projectId: string
  label: string
}
export interface BrowserBinding {
  kind: 'browser'
  browserId: string
  url: string
  label?: string
}
export interface ArtifactBinding {
  kind: 'artifact'
  artifactId: string
  label?: string
}
export interface ExtensionBinding {
  kind: 'extension'
  extensionId: string
  paneId: string
  instanceId: string
  projectId?: string
}

/** A placeholder in a stored layout for something that wasn't found in its project. */
export interface UnresolvedBinding {
  kind: 'unresolvedBinding'
  projectId: string
  originalKind: Exclude<PaneBindingKind, 'customScript' | 'extension' | 'unresolvedBinding'>
  hint: { scriptName?: string; packageName?: string; label?: string; automationName?: string }
}
