/*
 * Builds the record of a session that has not run yet: status ready, no turns, zero totals,
 * nothing pending or queued. Provider, cwd, label and thread id must be given, while the fields
 * named in Chosen may be preset and otherwise get a default. The rest can't be set by the caller.
 */
import type { AiSession } from './session-records.ts'

type Chosen =
  | 'projectRootPath'
  | 'target'
  | 'archived'
  | 'model'
  | 'effort'
  | 'speed'
  | 'mode'
  | 'permissionMode'
  | 'extendedContext'
  | 'purpose'
  | 'systemPromptOverride'

/**
 * A preset that is missing, undefined or null gets the default, but false and empty strings are
 * kept as given.
 */
export function createAiSession(
  provider: string,
  cwd: string,
  label: string,
  threadId: string,
  options: Partial<Pick<AiSession, Chosen>> = {},
): AiSession {
  // Each call makes new lists. They must not become shared constants, because turns are pushed
  // into the session's own list.
  return {
    provider,
    cwd,
    projectRootPath: options.projectRootPath ?? null,
    label,
    target: options.target ?? 'local',
    threadId,
    archived: options.archived ?? false,
    backendSessionId: null,
    cliSessionId: null,
    status: 'ready',
    turns: [],
    currentStreamingText: '',
    currentStreamingTextSegmentId: null,
    currentReasoningText: '',
    currentStreamingReasoningSegmentId: null,
    error: null,
    totalCostUsd: 0,
    totalInputTokens: 0,
    totalOutputTokens: 0,
    contextUsedTokens: null,
    contextSize: null,
    totalThoughtTokens: 0,
    totalCachedReadTokens: 0,
    totalCachedWriteTokens: 0,
    model: options.model ?? null,
    effort: options.effort ?? null,
    speed: options.speed ?? null,
    mode: options.mode ?? 'agent',
    permissionMode: options.permissionMode ?? null,
    extendedContext: options.extendedContext ?? false,
    pendingPermissions: [],
    pendingQuestions: [],
    pendingPlan: null,
    planEntries: [],
    configOptions: [],
    availableCommands: [],
    promptHistory: [],
    pendingAttachments: [],
    queuedPrompts: [],
    unreadBadge: null,
    turnStartedAtMs: null,
    recovering: false,
    recoveredContextMode: 'none',
    purpose: options.purpose ?? 'default',
    systemPromptOverride: options.systemPromptOverride ?? null,
  }
}
