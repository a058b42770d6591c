import type { AiMode } from '../ai-modes.ts'

export type AttachmentKind = 'image' | 'video' | 'audio' | 'file'
/** A file that travels with a prompt: by its path, or with its bytes where it has none. */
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
  /** Lives only in the page. */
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

/** Where something was captured; a pane may add what it knows. */
export interface ContextOrigin {
  tabId: string
  paneId: string
  [detail: string]: unknown
}
/** Text from elsewhere in the application that goes to the agent with a prompt. */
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
  /** Something that the built-in assistant was given. */
  | { kind: 'appContext'; contextId: string; label: string }

/** How a prompt joins a running turn: at the end of the queue, after the agent's current step, or at once. */
export type QueuePolicy = 'queue' | 'steer' | 'interrupt'

/** What a prompt is said in place of: it is refused in the same step, by this option where there are several. */
export interface RefusedRequest {
  requestId: string
  optionId?: string
}

export interface AiPromptRequest {
  /** What the agent receives. */
  prompt: string
  attachments?: AttachmentPayload[]
  /** What the transcript shows. */
  displayText?: string
  historyText?: string
  queuePolicy?: QueuePolicy
  recordHistory?: boolean
  mode?: AiMode
  submittedAtMs?: number
  contexts?: PaneContext[]
  displaySegments?: PromptDisplaySegment[]
  /** Ids under which the page already shows the two new turns. */
  turnIds?: { userTurnId: string; assistantTurnId: string }
  inPlaceOf?: readonly RefusedRequest[]
  /** What was proposed, if this accepts it: it goes before what waits. */
  nextStepId?: string
}
