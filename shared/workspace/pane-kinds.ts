/*
 * Holds one table entry per kind of pane and the normalizer that turns stored data into bindings
 * with it. `normalizePaneBinding` picks the entry by `kind` and runs its field readers in the
 * order they are declared, as some readers need fields read before them. The entry's functions
 * then derive the runtime key, title and description from the finished binding, and rely on the
 * readers having checked it. An entry's `missing` text also decides whether a stored layout may
 * keep a placeholder for that kind.
 */
import { agentDisplayName, type NamedAgent } from '../agent-ids.ts'
import { normalizeThreadContexts, normalizeThreadTabs } from '../ai/thread-tabs.ts'
import type { ProjectScript } from '../contract/workspace.ts'
import { forgeItemKey } from '../forge-refs.ts'
import { createLayoutNodeId } from '../ids.ts'
import { envScopedKey, isLocalEnvId } from '../project-envs.ts'
import { dropAbsentFields, finiteNumberOrUndefined, isPlainRecord, textMap } from '../value-coercers.ts'
import {
  getBrowserPaneDescription,
  getBrowserPaneTitle,
  getTaskPaneKindLabel,
  getTaskPaneTitle,
} from './pane-binding-texts.ts'
import type {
  BindingOf,
  CustomScriptBinding,
  PaneBinding,
  PaneBindingKind,
  ShellBinding,
  UnresolvedBinding,
} from './pane-binding-types.ts'

/**
 * Null means that the script isn't known; titles and descriptions then use fixed texts instead.
 */
export type FindScript = (
  id: string,
) => Pick<ProjectScript, 'label' | 'command' | 'cwd' | 'sourceName' | 'scriptContent'> | null

/** Reads a stored field; `binding` has those before it. A binding with an `INVALID` field isn't restored. */
type FieldReader<B, T> = (stored: unknown, binding: B) => T | typeof INVALID
/**
 * The loop in `normalizePaneBinding` knows the kind only at run time, so it uses the readers
 * without their exact types.
 */
type Readers = Record<string, FieldReader<object, unknown>>
type Title<B> = (binding: B, findScript: FindScript) => string

/**
 * `title` may be left out only if the binding has a required `label`, because `getBindingTitle`
 * falls back to that. The brackets around `B` keep the condition from being applied to each member
 * of a union separately.
 */
type PaneKind<B extends PaneBinding> = {
  icon: string
  /** The name in previews of layouts. */
  name: string
  /** The name in the phone's list of panes, if it differs. */
  phoneName?: string
  /** Optional fields without a reader are kept as they are stored. */
  fields: { readonly [F in keyof Omit<B, 'kind'>]: FieldReader<B, B[F]> }
  /** The key of the pane's process and status. Panes with the same key show the same content. */
  runtimeKey: (binding: B, paneId: string) => string
  /** A line below the title with the kind and place of the pane. */
  description: (binding: B, findScript: FindScript, agents: readonly NamedAgent[]) => string
} & ([B] extends [{ label: string }] ? { title?: Title<B> } : { title: Title<B> }) &
  // Why a template's pane can't be restored in another project. Kinds without this text always can.
  ([B['kind']] extends [UnresolvedBinding['originalKind']] ? { missing: string } : unknown)

/**
 * A symbol can't be confused with stored data, and it leaves null and undefined free as valid
 * results of a reader.
 */
const INVALID = Symbol('invalid')
/**
 * Other types aren't converted: a stored 5 becomes an empty string, not '5'.
 */
const text = (stored: unknown): string => (typeof stored === 'string' ? stored : '')
/**
 * An empty string counts as missing too, so it rejects the whole binding.
 */
const needed = (stored: unknown): string | typeof INVALID => text(stored) || INVALID
const textOrNull = (stored: unknown): string | null => text(stored) || null
const textOrAbsent = (stored: unknown): string | undefined => text(stored) || undefined
/**
 * Without a label the binding is still valid, but not without a project or folder.
 */
const place = { projectId: needed, cwd: needed, label: text }
const pullRequest = {
  ...place,
  repoFullName: needed,
  // A number stored as text, such as '12', is rejected rather than converted.
  number: (stored: unknown) => (Number.isInteger(stored) ? (stored as number) : INVALID),
}

/** The place where a shell starts. Several terminals may share it. */
export function getShellLocationKey({ scope, projectId, groupId }: ShellBinding): string {
  // A package shell without a group falls back to its project's id, but keeps the `group` prefix.
  // With project `p` that gives `shell:group:p`, which differs from the project shell's
  // `shell:project:p`.
  return scope === 'project' ? `shell:project:${projectId}` : `shell:group:${groupId ?? projectId}`
}
/** The key of an artifact pane's embedded page. */
export const artifactRuntimeKey = (paneId: string): string => `artifact:${paneId}`
function commandKey({ purpose, program, args, command }: CustomScriptBinding): string {
  // A login is identified by agent and method, so its key stays the same if the command changes.
  if (purpose?.kind === 'agentLogin') return `agentLogin:${purpose.agentId}:${purpose.methodId}`
  // JSON keeps the borders between arguments: `['a b']` and `['a', 'b']` get different keys, which
  // joining them with spaces wouldn't do.
  return program ? `program:${JSON.stringify([program, args ?? []])}` : command
}

/**
 * Properties of each kind of pane. If two kinds are equally frequent in a tab, the tab has the icon of the one that comes first
 * here.
 */
export const PANE_KINDS: { readonly [K in PaneBindingKind]: PaneKind<BindingOf<K>> } = {
  extension: {
    icon: 'puzzle',
    name: 'Extension',
    phoneName: 'Pane',
    fields: { extensionId: needed, paneId: needed, instanceId: needed, projectId: textOrAbsent },
    runtimeKey: ({ instanceId }) => `extension:${instanceId}`,
    title: ({ paneId }) => paneId,
    description: ({ extensionId }) => extensionId,
  },
  ai: {
    icon: 'bot',
    name: 'AI thread',
    phoneName: 'AI',
    fields: {
      provider: text,
      cwd: text,
      label: text,
      // Anything unknown means the existing checkout, so damaged data never asks for a new
      // worktree.
      target: stored => (stored === 'newWorktree' ? stored : 'local'),
      projectRootPath: textOrNull,
      threadId: textOrNull,
      // Needs `threadId`, so that field has to stay above this one.
      threadTabs: (stored, { threadId }) => normalizeThreadTabs(stored, threadId) ?? undefined,
      // Gets the binding with the provider, folder and tabs already read, so this reader has to
      // stay last. In the tests, a context equal to the pane's own is dropped, and so is that of
      // the current thread.
      threadContexts: (stored, binding) => normalizeThreadContexts(stored, binding) ?? undefined,
    },
    // Before a thread exists the pane's id stands in for it, so two new panes don't share a key.
    // The key changes once `threadId` is set.
    runtimeKey: ({ threadId }, paneId) => `ai:${threadId ?? paneId}`,
    description: ({ provider, cwd }, _, agents) =>
      `AI Agent · ${agentDisplayName(provider, agents)} · ${cwd}`,
    missing: 'AI session needs a working directory',
  },
  automation: {
    icon: 'workflow',
    name: 'Automation',
    fields: { automationId: needed, projectId: text, label: text },
    runtimeKey: ({ automationId }) => `automation:${automationId}`,
    description: () => 'Automation flow',
    missing: 'Automation not found in this project',
  },
  libraryContent: {
    icon: 'library',
    name: 'Library',
    phoneName: 'Pane',
    fields: {
      projectId: textOrNull,
      // Other fields of the filter are kept unchecked, hence their type `unknown`. Without a
      // usable `type` the whole filter is replaced.
      filter: stored =>
        isPlainRecord(stored) && text(stored.type)
          ? { ...stored, type: text(stored.type) }
          : { type: 'screenshot' },
      // Trimming only decides whether the label is blank; a label with text keeps its outer
      // spaces.
      label: stored => (text(stored).trim() ? text(stored) : 'Library content'),
      listSize: finiteNumberOrUndefined,
      selectedArtifactId: textOrAbsent,
    },
    runtimeKey: ({ projectId, filter }) => `libraryContent:${projectId ?? 'none'}:${filter.type}`,
    description: () => 'Library content',
    missing: 'Library content not found in this project',
  },
  script: {
    icon: 'terminal',
    name: 'Script',
    fields: {
      scriptId: needed,
      // The local environment is stored as no environment at all, so a script there has one form
      // and one key.
      envId: stored => (isLocalEnvId(text(stored)) ? undefined : text(stored)),
      // Keeps the rule that this field exists exactly when `envId` does, and so must be read after
      // it. For `wt:/w` without a stored root it gives null, which stays in the binding, while
      // undefined would be dropped.
      envRootPath: (stored, { envId }) => (envId === undefined ? undefined : textOrNull(stored)),
    },
    runtimeKey: ({ scriptId, envId }) => envScopedKey(`script:${scriptId}`, envId),
    title: ({ scriptId }, findScript) => findScript(scriptId)?.label ?? 'Script',
    description({ scriptId }, findScript) {
      const script = findScript(scriptId)
      if (!script) return 'Unavailable script'
      // An empty source name is dropped along with its separator: `web` and `vite` give `web ·
      // vite`, but without the source just `vite`.
      return [script.sourceName, script.scriptContent ?? script.command].filter(Boolean).join(' · ')
    },
    missing: 'Script not found in this project',
  },
  shell: {
    icon: 'square-terminal',
    name: 'Terminal',
    phoneName: 'Shell',
    fields: {
      ...place,
      // There is no default, because the scope decides which location key the shell gets.
      scope: stored => (stored === 'project' || stored === 'package' ? stored : INVALID),
      groupId: textOrNull,
    },
    runtimeKey(binding) {
      // A blank id counts as none, so the key is then just that of the place.
      const instance = binding.instanceId?.trim()
      // The instance has to come before the environment: `shellLocationOf` first cuts off the
      // environment, then everything from `:instance:`. Project `p` with instance `2` gives
      // `shell:project:p:instance:2`.
      const key = getShellLocationKey(binding) + (instance ? `:instance:${instance}` : '')
      return envScopedKey(key, binding.envId)
    },
    description: ({ scope, cwd }) =>
      `${scope === 'project' ? 'Project terminal' : 'Package terminal'} · ${cwd}`,
    missing: 'Shell location not found — pick a working directory',
  },
  customScript: {
    icon: 'square-terminal',
    name: 'Script',
    phoneName: 'Custom script',
    fields: { command: text, cwd: needed },
    runtimeKey: binding => envScopedKey(`customScript:${binding.cwd}:${commandKey(binding)}`, binding.envId),
    title: ({ name }) => name || 'Custom script',
    description: ({ command }) => `Custom script · ${command}`,
  },
  gitCommit: {
    icon: 'git-commit-vertical',
    name: 'Git changes',
    phoneName: 'Git commit',
    fields: place,
    runtimeKey: ({ projectId }) => `gitCommit:${projectId}`,
    description: ({ cwd }) => `Git commit · ${cwd}`,
    missing: 'Git commit pane — pick a repository',
  },
  gitCommitDiff: {
    icon: 'git-commit-vertical',
    name: 'Commit diff',
    phoneName: 'Git diff',
    fields: { ...place, commitSha: needed, path: textOrAbsent },
    runtimeKey: ({ projectId, commitSha }) => `gitCommitDiff:${projectId}:${commitSha}`,
    description: ({ cwd }) => `Git commit diff · ${cwd}`,
    missing: 'Git commit diff — pick a commit',
  },
  gitCommitGraph: {
    icon: 'git-graph',
    name: 'Commit graph',
    phoneName: 'Git graph',
    fields: {
      ...place,
      branchMode: stored => (stored === 'manual' ? stored : 'auto'),
      // Drops entries that aren't strings and keeps the order of the rest. An empty list is valid.
      branchRefs: stored => (Array.isArray(stored) ? stored.filter(ref => typeof ref === 'string') : []),
    },
    runtimeKey: ({ projectId }) => `gitCommitGraph:${projectId}`,
    description: ({ cwd }) => `Git commit tree · ${cwd}`,
    missing: 'Git commit tree — pick a repository',
  },
  gitRefDiff: {
    icon: 'git-compare-arrows',
    name: 'Branch diff',
    phoneName: 'Git',
    fields: {
      ...place,
      baseRef: needed,
      headRef: needed,
      // Only an explicit false turns this off; a missing or damaged value means true.
      mergeBase: stored => stored !== false,
      path: textOrNull,
    },
    runtimeKey: ({ projectId, baseRef, headRef }) => `gitRefDiff:${projectId}:${baseRef}..${headRef}`,
    description: ({ baseRef, headRef }) => `Git compare · ${baseRef}…${headRef}`,
    missing: 'Branch comparison — the branches are not in this repository',
  },
  gitFileHistory: {
    icon: 'history',
    name: 'File history',
    phoneName: 'Git',
    fields: { ...place, path: needed },
    runtimeKey: ({ projectId, cwd, path }) => `gitFileHistory:${projectId}:${cwd}:${path}`,
    description: ({ path }) => `Git file history · ${path}`,
    missing: 'File history — pick a file in this repository',
  },
  gitBlame: {
    icon: 'scan-text',
    name: 'Blame',
    phoneName: 'Git',
    fields: { ...place, path: needed, rev: textOrNull },
    // The working tree gets a word of its own, so its blame doesn't share a key with that of a
    // revision.
    runtimeKey: ({ projectId, cwd, path, rev }) =>
      `gitBlame:${projectId}:${cwd}:${path}:${rev ?? 'worktree'}`,
    description: ({ path }) => `Git blame · ${path}`,
    missing: 'Blame — pick a file in this repository',
  },
  unresolvedBinding: {
    icon: 'circle-help',
    name: '',
    phoneName: 'Pane',
    fields: {
      projectId: text,
      // Refuses kinds without a `missing` text. The check is a constant declared further down,
      // which works because readers run only after the module has loaded.
      originalKind: stored => (isResolvableBindingKind(stored) ? stored : INVALID),
      hint: textMap,
    },
    runtimeKey({ originalKind, projectId, hint: { scriptName, packageName, label } }) {
      // Uses the first name that isn't empty, so a script's name wins over its package's and the
      // label.
      return `unresolved:${originalKind}:${projectId}:${scriptName || packageName || label || ''}`
    },
    title: ({ originalKind, hint: { scriptName, label, automationName } }) =>
      `Missing: ${scriptName || label || automationName || originalKind}`,
    description: getMissingBindingReason,
  },
  gitWorktree: {
    icon: 'split',
    name: 'Worktree',
    phoneName: 'Git worktree',
    fields: { projectId: needed, projectRootPath: text, worktreePath: needed, label: text },
    runtimeKey: ({ projectId, worktreePath }) => `gitWorktree:${projectId}:${worktreePath}`,
    description: ({ worktreePath }) => `Git worktree · ${worktreePath}`,
    missing: 'Worktree not found — pick a linked worktree',
  },
  pullRequest: {
    icon: 'git-pull-request',
    name: 'Pull request',
    fields: pullRequest,
    // The prefix keeps the pull request and its diff apart, as both pass the same repository and
    // number.
    runtimeKey: binding => forgeItemKey('pr', binding),
    description: ({ repoFullName, number }) => `Pull request · ${repoFullName}#${number}`,
    missing: 'Pull request panes do not carry across projects — open one from the Pull requests panel',
  },
  pullRequestDiff: {
    icon: 'file-diff',
    name: 'Pull request review',
    fields: { ...pullRequest, path: textOrNull },
    runtimeKey: binding => forgeItemKey('pr-diff', binding),
    description: ({ repoFullName, number }) => `Pull request diff · ${repoFullName}#${number}`,
    missing: 'Pull request review panes do not carry across projects — open one from the Pull requests panel',
  },
  task: {
    icon: 'circle-dot',
    name: 'Task',
    fields: {
      projectId: needed,
      taskId: textOrNull,
      // Needs `taskId` first. A draft must have its own id, or the binding is rejected; a created
      // task loses a leftover `draftId`, so the two states can't mix.
      draftId: (stored, { taskId }) => (taskId === null ? needed(stored) : undefined),
      label: text,
    },
    runtimeKey: ({ taskId, draftId }) => (taskId === null ? `task-draft:${draftId ?? ''}` : `task:${taskId}`),
    // The wrapper matters: passed directly, the function would receive `findScript` as its `task`
    // argument and show `#undefined undefined`.
    title: binding => getTaskPaneTitle(binding),
    description: getTaskPaneKindLabel,
    missing: 'Task panes do not carry across projects',
  },
  taskBoard: {
    icon: 'square-kanban',
    name: 'Task board',
    fields: { projectId: needed, label: text },
    runtimeKey: ({ projectId }) => `task-board:${projectId}`,
    title: ({ label }) => label || 'Tasks',
    description: () => 'Task board',
    missing: 'Task boards do not carry across projects yet',
  },
  browser: {
    icon: 'globe',
    name: 'Browser',
    fields: {
      // Without a stored id a new one is made, so browser panes that lack one don't share a key.
      // Until the result is stored, reading the same data again gives another id.
      browserId: stored => text(stored) || createLayoutNodeId('browser'),
      url: text,
      label: textOrAbsent,
    },
    runtimeKey: ({ browserId }) => `browser:${browserId}`,
    title: getBrowserPaneTitle,
    description: getBrowserPaneDescription,
    missing: 'Browser pane',
  },
  artifact: {
    icon: 'file-code',
    name: 'Artifact',
    fields: { artifactId: text, label: textOrAbsent },
    // Uses the pane's id instead of the artifact's, so two panes with the same artifact have
    // separate pages.
    runtimeKey: (_, paneId) => artifactRuntimeKey(paneId),
    title: ({ label }) => label || 'Artifact',
    description: ({ label }) => (label ? `Artifact · ${label}` : 'Artifact'),
    missing: 'Artifacts do not carry across projects',
  },
}
/**
 * `Object.hasOwn` ignores inherited names; with `in`, a stored kind such as 'toString' would pass.
 */
const isPaneKind = (value: unknown): value is PaneBindingKind =>
  typeof value === 'string' && Object.hasOwn(PANE_KINDS, value)
/** Whether a stored layout may keep a placeholder for this kind when its target can't be found. */
const isResolvableBindingKind = (value: unknown): value is UnresolvedBinding['originalKind'] =>
  isPaneKind(value) && 'missing' in PANE_KINDS[value]
/**
 * TypeScript can't tie the entry to `B` when the kind is a type parameter, so the cast does. It
 * holds because the table's type pairs each key with its own binding.
 */
export const paneKindOf = <B extends PaneBinding>({ kind }: B): PaneKind<B> =>
  PANE_KINDS[kind] as unknown as PaneKind<B>

/** Why the pane's target is missing, and what the person can do. */
export function getMissingBindingReason({ originalKind, hint }: UnresolvedBinding): string {
  const { missing } = PANE_KINDS[originalKind]
  const name = hint.scriptName || hint.automationName
  // Puts the name after the first word: 'Script not found in this project' becomes 'Script "dev"
  // not found in this project'. The replacement is a function because `$&` and the like in a name
  // would have a special meaning in a plain string.
  return name ? missing.replace(' ', () => ` "${name}" `) : missing
}

/**
 * Turns stored or received data into a valid binding; null if required fields are missing. All external data goes through here,
 * so other code can rely on the types.
 */
export function normalizePaneBinding(value: unknown): PaneBinding | null {
  // The oldest layouts store only a script's id.
  if (typeof value === 'string') return value ? { kind: 'script', scriptId: value } : null
  if (!isPlainRecord(value)) return null
  const { kind } = value
  const scriptId = text(value.scriptId) || text(value.script_id)
  // Old layouts store scripts without a kind, or as another kind of terminal.
  if (scriptId && kind !== 'script') return { kind: 'script', scriptId }
  // Must come before the table is indexed, as `kind` can be any stored value here.
  if (!isPaneKind(kind)) return null
  // The copy leaves the caller's data unchanged and carries over fields without a reader, such as
  // an AI pane's `model`.
  const binding = { ...value }
  // `Object.entries` keeps the order of declaration for these names, so moving a field in the
  // table can change what a later reader sees.
  for (const [field, read] of Object.entries(PANE_KINDS[kind].fields as Readers)) {
    // Fields further down still have their raw stored values at this moment, so a reader may rely
    // only on those above its own.
    binding[field] = read(value[field], binding)
    if (binding[field] === INVALID) return null
  }
  // Readers return undefined for optional fields without a value; here those keys go away, as
  // `PaneBinding` promises.
  return dropAbsentFields(binding) as unknown as PaneBinding
}
