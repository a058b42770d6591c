import type { AiMode } from '../ai-modes.ts'

export type AttachmentKind = 'image' | 'video' | 'audio' | 'file'
/** A file that is sent with a prompt: its path, or its content if it has none. */
export interface AttachmentPayload {
  kind: AttachmentKind
  name: string
  mimeType: string
  size: number
  path: string | null
  dataBase64: string | null
}
export interface AiAttachment extends AttachmentPayload {
  id: string
  /** Exists only in the page. */
  previewUrl: string | null
}

export type MentionTarget = 'orvo' | { agentId: string } | { thread: string } | { file: string }

export type ContextLocator =
  | {
      kind: 'gitDiff'
      path: string
      previousPath: string | null
      side: 'old' | 'new' | 'mixed'
      startLine: number
      endLine: number
      commitSha: string | null
    }
  | { kind: 'file'; path: string; startLine: number | null; endLine: number | null }
  | {
      kind: 'terminal'
      runtimeKey: string | null
      sourceLabel: string
      startRow: number
      startCol: number
      endRow: number
      endCol: number
      endOffset: number | null
    }
  | {
      kind: 'aiTranscript'
      sessionKey: string
      threadId: string | null
      startTurnId: string
      endTurnId: string
      role: 'user' | 'assistant' | 'mixed'
    }
  | {
      kind: 'pullRequest'
      repoFullName: string
      number: number
      threadId: string | null
      path?: string
      scope?: string
    }
  | {
      kind: 'task'
      number: number
      title: string
      projectId?: string
      taskId?: string
      part: 'whole' | 'title' | 'body' | 'plan' | 'comment'
      commentId?: string
      commentAuthor?: 'user' | 'ai' | 'system'
    }

/** The pane from which the text was captured, with further details of that pane. */
export interface ContextOrigin {
  tabId: string
  paneId: string
  [detail: string]: unknown
}
/** Text from elsewhere in the application that is sent to the agent with a prompt. */
export interface PaneContext {
  id: string
  label: string
  detail: string | null
  text: string
  originalCharCount: number
  truncated: boolean
  capturedAtMs: number
  origin: ContextOrigin
  locator: ContextLocator
}

export type PromptDisplaySegment =
  | { kind: 'text'; text: string }
  | {
      kind: 'paneContext'
      contextId: string
      label: string
      contextKind: ContextLocator['kind']
      detail: string | null
      origin: ContextOrigin
      locator: ContextLocator
    }
  | { kind: 'mention'; target: MentionTarget }
  /** Context that the built-in assistant got. */
  | { kind: 'appContext'; contextId: string; label: string }

/** When a prompt is sent during a running turn: after the turn, after the agent's current step, or at once. */
export type QueuePolicy = 'queue' | 'steer' | 'interrupt'

/** A permission request that a prompt answers instead. The request is refused with this option. */
export interface RefusedRequest {
  requestId: string
  optionId?: string
}

export interface AiPromptRequest {
  /** The text for the agent. */
  prompt: string
  attachments?: AttachmentPayload[]
  /** The text shown in the transcript. */
  displayText?: string
  historyText?: string
  queuePolicy?: QueuePolicy
  recordHistory?: boolean
  mode?: AiMode
  submittedAtMs?: number
  contexts?: PaneContext[]
  displaySegments?: PromptDisplaySegment[]
  /** Ids of the two new turns that the page shows already. */
  turnIds?: { userTurnId: string; assistantTurnId: string }
  inPlaceOf?: readonly RefusedRequest[]
  /** Id of the proposed next step that this prompt accepts. Such a prompt is sent before queued ones. */
  nextStepId?: string
}
