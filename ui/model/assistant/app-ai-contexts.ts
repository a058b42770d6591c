/*
 * Describes the part of the application that a prompt refers to, in a live form that can hold
 * functions and in a serializable one. summarizeAppAiContext makes the second from the first by
 * calling the getters at that moment. Two readers rebuild the serializable form from untyped
 * fields: normalizeAppAiContext gives null for what it doesn't recognize, and
 * normalizeStoredContextAttrs builds on it but keeps a chip of an unknown kind by its label.
 */
import type { AutomationGraph } from '@shared/automations/records.ts'
import type { GlobalVariable } from '@shared/settings/agent-settings.ts'
import type { WorktreeCopyPatterns } from '@shared/settings/app-settings.ts'
import type { Fields } from '../ai/tool-values.ts'

export type CopyPatternScope = { kind: 'allProjects' } | { kind: 'project'; projectId: string }

interface Named {
  contextId: string
  label: string
}
/** An open part of the application, with functions for the assistant's tools. */
export type AppAiContext = Named &
  (
    | {
        kind: 'automationModify'
        tabId: string
        paneId: string
        automationId: string
        projectId: string
        title: string
        getGraph: () => AutomationGraph
        applyGraph: (graph: AutomationGraph) => unknown
      }
    | {
        kind: 'gitWorktreeCopyPatterns'
        getPatterns: () => WorktreeCopyPatterns
        applyPatterns: (patterns: WorktreeCopyPatterns) => unknown
        getSelectedScope: () => CopyPatternScope
        getSelectedProjectId: () => string | null
        setSelectedScope: (scope: CopyPatternScope) => unknown
      }
    | {
        kind: 'globalVariables'
        getVariables: () => GlobalVariable[]
        applyVariables: (variables: GlobalVariable[]) => unknown
      }
    | { kind: 'task'; projectId: string; taskId: string }
    | { kind: 'taskBoard'; projectId: string }
    | { kind: 'diskWorktree'; projectId: string | null; paths: string[] }
    | { kind: 'settings'; tab: string | null }
  )

/** The serializable form of a context, which is stored with prompts. */
export type AppAiContextSummary = Named &
  (
    | { kind: 'automationModify'; automationId: string; projectId: string; title: string }
    | {
        kind: 'gitWorktreeCopyPatterns'
        /**
         * Only the kind of the scope is kept; the project id comes from getSelectedProjectId, not
         * from the scope.
         */
        selectedScope: CopyPatternScope['kind']
        selectedProjectId: string | null
      }
    | { kind: 'globalVariables'; variableCount: number }
    | Extract<AppAiContext, { kind: 'task' | 'taskBoard' | 'diskWorktree' | 'settings' }>
  )

export function summarizeAppAiContext(context: AppAiContext): AppAiContextSummary {
  const { contextId, label } = context
  switch (context.kind) {
    case 'automationModify': {
      // The fields are picked one by one, so that the functions and the ids of the tab and pane
      // stay out of the stored form.
      const { automationId, kind, projectId, title } = context
      return { contextId, label, kind, automationId, projectId, title }
    }
    case 'gitWorktreeCopyPatterns':
      return {
        contextId,
        label,
        kind: context.kind,
        selectedScope: context.getSelectedScope().kind,
        selectedProjectId: context.getSelectedProjectId(),
      }
    case 'globalVariables':
      // Only the number of variables is stored, not their contents.
      return { contextId, label, kind: context.kind, variableCount: context.getVariables().length }
    default:
      // The remaining kinds hold plain data, so a shallow copy will do. A kind that gains
      // functions needs a case of its own above.
      return { ...context }
  }
}

/**
 * Keeps an empty string, whereas filledOr replaces it as well.
 */
const textOr = <T>(value: unknown, otherwise: T) => (typeof value === 'string' ? value : otherwise)
const filledOr = <T>(value: unknown, otherwise: T) => (typeof value === 'string' && value ? value : otherwise)
const numberOr = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise)

/** Reads a context from the attributes of a chip; null if they describe no known one. */
export function normalizeAppAiContext(contextId: string, given: Fields): AppAiContextSummary | null {
  const { kind, label } = given
  const projectId = filledOr(given.projectId, null)
  const taskId = filledOr(given.taskId, null)
  // Without a text as automationId, this kind matches nothing further down and ends as null.
  if (kind === 'automationModify' && typeof given.automationId === 'string') {
    const { automationId } = given
    const title = textOr(given.title, automationId)
    // With automationId `a1` and neither title nor label, the title is `a1` and the label `Modify
    // 'a1'`.
    const name = textOr(label, `Modify '${title}'`)
    return { contextId, kind, label: name, automationId, projectId: textOr(given.projectId, ''), title }
  }
  if (kind === 'gitWorktreeCopyPatterns')
    return {
      contextId,
      kind,
      label: textOr(label, 'Worktree copy patterns'),
      selectedScope: given.selectedScope === 'project' ? 'project' : 'allProjects',
      selectedProjectId: filledOr(given.selectedProjectId, null),
    }
  if (kind === 'globalVariables')
    return {
      contextId,
      kind,
      label: textOr(label, 'Global variables'),
      variableCount: numberOr(given.variableCount, 0),
    }
  // An empty list of paths is enough, but without a list the context is refused. Entries that
  // aren't text are dropped one by one.
  if (kind === 'diskWorktree' && Array.isArray(given.paths)) {
    const paths = given.paths.filter(path => typeof path === 'string')
    return { contextId, kind, label: filledOr(label, 'Worktrees'), projectId, paths }
  }
  if (kind === 'settings')
    return { contextId, kind, label: filledOr(label, 'Settings'), tab: filledOr(given.tab, null) }
  // What is left needs a project, so this check has to stay below the kinds that do without one.
  if (!projectId) return null
  // A task without an id falls through to the next line, where its kind doesn't match, and gives
  // null.
  if (kind === 'task' && taskId) return { contextId, kind, label: filledOr(label, 'Task'), projectId, taskId }
  return kind === 'taskBoard' ? { contextId, kind, label: filledOr(label, 'Tasks'), projectId } : null
}

/** A chip of a kind that this version doesn't know keeps its label. */
export type StoredContext = AppAiContextSummary | { contextId: string; kind: string; label: string }

/** Reads a chip that was stored with a prompt; null if it is unusable. */
export function normalizeStoredContextAttrs(given: unknown): StoredContext | null {
  if (typeof given !== 'object' || given === null) return null
  const fields = given as Fields
  const contextId = filledOr(fields.contextId, null)
  // The id is the one field without a substitute; a chip that lacks it is refused.
  if (!contextId) return null
  const label = filledOr(fields.label, 'App context')
  switch (fields.kind) {
    // Handled here and not by normalizeAppAiContext, so that a chip without an automationId keeps
    // its full shape, with an empty id. A missing title becomes the label here, not the id.
    case 'automationModify':
      return {
        contextId,
        kind: fields.kind,
        label,
        automationId: filledOr(fields.automationId, ''),
        projectId: filledOr(fields.projectId, ''),
        title: filledOr(fields.title, label),
      }
    // These two kinds never give null, so they need no substitute. The label is filled in
    // beforehand, so an unnamed chip is called `App context` and not, for example, `Global
    // variables`.
    case 'gitWorktreeCopyPatterns':
    case 'globalVariables':
      return normalizeAppAiContext(contextId, { ...fields, label })
    default:
      // The fields are passed on unchanged, so an unnamed settings chip gets the label `Settings`.
      // If null comes back, as for a task board without a project, only the id, kind and label
      // remain.
      return normalizeAppAiContext(contextId, fields) ?? { contextId, kind: textOr(fields.kind, ''), label }
  }
}
