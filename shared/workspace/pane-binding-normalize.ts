/*
 * Checks unknown data and turns it into pane bindings. `normalizePaneBinding` chooses by `kind`
 * and either rebuilds the binding from checked fields, through the factories or the helpers here,
 * or keeps the stored record once its required fields are present. A wrong type is treated like a
 * missing value: optional fields get a default, and a missing required one gives null in most
 * kinds. Older forms that only name a script end as script bindings.
 */
import { normalizeThreadContexts, normalizeThreadTabs } from '../ai/thread-tabs.ts'
import { isLocalEnvId } from '../project-envs.ts'
import { isPlainRecord, textMap } from '../value-coercers.ts'
import {
  createArtifactBinding,
  createAutomationBinding,
  createBrowserBinding,
  createGitBlameBinding,
  createGitCommitDiffBinding,
  createGitCommitGraphBinding,
  createGitFileHistoryBinding,
  createGitRefDiffBinding,
  createLibraryContentBinding,
  createScriptBinding,
  createUnresolvedBinding,
} from './pane-binding-factories.ts'
import type {
  AiBinding,
  BrowserBinding,
  PaneBinding,
  TaskBinding,
  TaskBoardBinding,
  UnresolvedBinding,
} from './pane-binding-types.ts'

type Raw = Record<string, unknown>

/**
 * Custom scripts, extensions and placeholders themselves are not in this list, so a stored
 * placeholder for one of them is dropped.
 */
const RESOLVABLE: readonly UnresolvedBinding['originalKind'][] = [
  'script',
  'shell',
  'ai',
  'gitCommit',
  'gitCommitDiff',
  'gitCommitGraph',
  'gitRefDiff',
  'gitFileHistory',
  'gitBlame',
  'gitWorktree',
  'automation',
  'libraryContent',
  'pullRequest',
  'pullRequestDiff',
  'task',
  'taskBoard',
  'browser',
  'artifact',
]
/** Whether a stored layout may keep a placeholder for this kind when its target can't be found. */
export function isResolvableBindingKind(value: unknown): value is UnresolvedBinding['originalKind'] {
  return RESOLVABLE.includes(value as UnresolvedBinding['originalKind'])
}

const text = (value: unknown): string => (typeof value === 'string' ? value : '')
/**
 * Required fields must be non-empty strings: a number or "" counts as missing.
 */
const has = (raw: Raw, ...fields: string[]): boolean => fields.every(field => text(raw[field]))
/** The binding as it is stored, if the required fields are present. */
function keep(raw: Raw, ...fields: string[]): PaneBinding | null {
  // Only the named fields and the label are checked. All others are copied as they are, including
  // ones this code doesn't know, so nothing stored is lost.
  return has(raw, ...fields) ? ({ ...raw, label: text(raw.label) } as unknown as PaneBinding) : null
}

export function normalizeTaskBinding(value: unknown): TaskBinding | null {
  if (!isPlainRecord(value) || !has(value, 'projectId')) return null
  const { projectId, taskId, draftId, label } = value
  const task = { kind: 'task', projectId: text(projectId), label: text(label) } as const
  // A real task wins over a draft: with both ids stored, the draft id is dropped. With neither
  // there is nothing to show, and the result is null.
  if (text(taskId)) return { ...task, taskId: text(taskId) }
  return text(draftId) ? { ...task, taskId: null, draftId: text(draftId) } : null
}
export function normalizeTaskBoardBinding(value: unknown): TaskBoardBinding | null {
  return isPlainRecord(value) && has(value, 'projectId')
    ? { kind: 'taskBoard', projectId: text(value.projectId), label: text(value.label) }
    : null
}
export function normalizeBrowserBinding(value: unknown): BrowserBinding {
  // Anything but a record is read as an empty one, so the result is a new, blank browser pane
  // rather than null.
  const { browserId, url, label } = isPlainRecord(value) ? value : {}
  const binding = createBrowserBinding(text(url), text(label))
  // The factory has just made a new id; the stored one replaces it, so the pane keeps its identity
  // across reloads.
  return text(browserId) ? { ...binding, browserId: text(browserId) } : binding
}

function normalizeScriptBinding(raw: Raw): PaneBinding | null {
  if (!has(raw, 'scriptId')) return null
  const script = createScriptBinding(text(raw.scriptId))
  const envId = text(raw.envId)
  // Scripts of the local environment carry no environment fields, so their bindings look the same
  // as those from `createScriptBinding`. A missing `envId` reaches the check as an empty text.
  return isLocalEnvId(envId) ? script : { ...script, envId, envRootPath: text(raw.envRootPath) || null }
}
function normalizeAiBinding(raw: Raw): AiBinding {
  // Tabs and contexts are taken out of the stored fields, so that unchecked values can't slip back
  // in through the spread below.
  const { threadTabs: tabs, threadContexts: contexts, ...stored } = raw
  const threadId = text(raw.threadId) || null
  const threadTabs = normalizeThreadTabs(tabs, threadId)
  // The stored fields come first and the checked ones overwrite them. A changed order would let
  // raw values win.
  const binding: AiBinding = {
    ...stored,
    kind: 'ai',
    provider: text(raw.provider),
    cwd: text(raw.cwd),
    label: text(raw.label),
    target: raw.target === 'newWorktree' ? 'newWorktree' : 'local',
    projectRootPath: text(raw.projectRootPath) || null,
    threadId,
    ...(threadTabs && { threadTabs }),
  }
  // Contexts are checked against the finished binding, so this must follow the thread id and tabs.
  const threadContexts = normalizeThreadContexts(contexts, binding)
  return threadContexts ? { ...binding, threadContexts } : binding
}
function normalizeLibraryBinding(raw: Raw): PaneBinding {
  const { projectId, filter, label, listSize, selectedArtifactId } = raw
  // A filter without a type is dropped as a whole. A blank label such as "  " becomes the default,
  // but any other is kept with its spaces. `listSize` must be a number.
  return createLibraryContentBinding({
    projectId: text(projectId) || null,
    ...(isPlainRecord(filter) && has(filter, 'type') && { filter: { ...filter, type: text(filter.type) } }),
    label: text(label).trim() ? text(label) : 'Library content',
    ...(typeof listSize === 'number' && { listSize }),
    selectedArtifactId: text(selectedArtifactId),
  })
}

/**
 * Turns stored or received data into a valid binding; null if required fields are missing. All external data goes through here,
 * so other code can rely on the types.
 */
export function normalizePaneBinding(value: unknown): PaneBinding | null {
  // The oldest layouts store only a script's id.
  if (typeof value === 'string') return value ? createScriptBinding(value) : null
  if (!isPlainRecord(value)) return null
  const { projectId, cwd, label, path } = value
  // The three arguments with which most git factories begin, in their order. `as const` makes this
  // a tuple, which can be spread into a call.
  const place = [text(projectId), text(cwd), text(label)] as const
  switch (value.kind as PaneBinding['kind']) {
    case 'script':
      return normalizeScriptBinding(value)
    case 'shell':
      // A shell or custom script that names a `scriptId` is an ordinary script: `break` leads to
      // the end, where { kind: 'shell', scriptId: 's' } becomes a script binding for "s".
      if (has(value, 'scriptId')) break
      return keep(value, 'scope', 'projectId', 'cwd')
    case 'customScript':
      if (has(value, 'scriptId')) break
      return has(value, 'cwd') ? ({ ...value, command: text(value.command) } as unknown as PaneBinding) : null
    case 'ai':
      // No field is required here; missing texts become empty and a missing thread becomes null.
      return normalizeAiBinding(value)
    case 'gitCommit':
      return keep(value, 'projectId', 'cwd')
    case 'gitCommitDiff':
      return has(value, 'projectId', 'cwd', 'commitSha')
        ? createGitCommitDiffBinding(...place, text(value.commitSha), text(path))
        : null
    case 'gitCommitGraph': {
      const refs = Array.isArray(value.branchRefs) ? (value.branchRefs as unknown[]) : []
      // Entries that aren't strings are skipped one by one, so a single bad entry doesn't cost the
      // whole list.
      const branchRefs = refs.filter(ref => typeof ref === 'string')
      const mode = value.branchMode === 'manual' ? 'manual' : 'auto'
      return has(value, 'projectId', 'cwd') ? createGitCommitGraphBinding(...place, mode, branchRefs) : null
    }
    case 'gitRefDiff': {
      const [baseRef, headRef] = [text(value.baseRef), text(value.headRef)]
      // Only an explicit false turns this off, so layouts stored without the field get the same
      // default as the factory gives.
      const mergeBase = value.mergeBase !== false
      return has(value, 'projectId', 'cwd', 'baseRef', 'headRef')
        ? createGitRefDiffBinding(...place, { baseRef, headRef, mergeBase, path: text(path) || null })
        : null
    }
    case 'gitFileHistory':
      return has(value, 'projectId', 'cwd', 'path') ? createGitFileHistoryBinding(...place, text(path)) : null
    case 'gitBlame':
      return has(value, 'projectId', 'cwd', 'path')
        ? createGitBlameBinding(...place, text(path), text(value.rev) || null)
        : null
    case 'gitWorktree':
      return keep(value, 'projectId', 'worktreePath')
    case 'automation':
      return has(value, 'automationId')
        ? createAutomationBinding(text(value.automationId), text(projectId), text(label))
        : null
    case 'libraryContent':
      return normalizeLibraryBinding(value)
    case 'pullRequest':
    case 'pullRequestDiff':
      // Both kinds share the check and keep their stored `kind`. The number must be a real
      // integer: the text "12" gives null.
      return Number.isInteger(value.number) ? keep(value, 'projectId', 'cwd', 'repoFullName') : null
    case 'task':
      return normalizeTaskBinding(value)
    case 'taskBoard':
      return normalizeTaskBoardBinding(value)
    case 'browser':
      return normalizeBrowserBinding(value)
    case 'artifact':
      return createArtifactBinding(text(value.artifactId), text(label))
    case 'extension': {
      if (!has(value, 'extensionId', 'paneId', 'instanceId')) return null
      // The project is optional. It is removed and added back only as a non-empty string, so a
      // null or wrong value isn't kept.
      const { projectId: _, ...stored } = value
      return { ...stored, ...(text(projectId) && { projectId }) } as unknown as PaneBinding
    }
    case 'unresolvedBinding':
      return isResolvableBindingKind(value.originalKind)
        ? createUnresolvedBinding(text(projectId), value.originalKind, textMap(value.hint))
        : null
  }
  // Reached after `break` or with an unknown or missing kind, not by cases that returned null.
  // Both spellings of the field are read, and the first non-empty one wins.
  const scriptId = text(value.scriptId) || text(value.script_id)
  return scriptId ? createScriptBinding(scriptId) : null
}
