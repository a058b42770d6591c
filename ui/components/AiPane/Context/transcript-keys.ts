// Values that a message list provides to the components inside it.

import type { AgentSummary } from '@shared/ai/turn-origins.ts'
import type { ComputedRef, InjectionKey, Ref } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'

/**
 * The shortcuts for "copy" and "undo" to show on a message. Empty for messages to which the shortcuts don't apply at the moment.
 */
export interface TranscriptShortcutKbds {
  copy: (messageId: string) => string[]
  undo: (messageId: string) => string[]
}
export const transcriptShortcutKbdsKey: InjectionKey<TranscriptShortcutKbds> = Symbol(
  'ai-transcript-shortcut-kbds',
)

export interface TranscriptAuthors {
  readonly session: PageAiSession | null
  readonly view: { provider: string; purpose?: string; agent: AgentSummary | null }
  /** The surface that shows the thread, such as "rail". */
  readonly surface?: string
}
export const transcriptAuthorsKey: InjectionKey<TranscriptAuthors> = Symbol('ai-transcript-authors')

/** Id of the message for which the emoji picker is open. */
export const reactionPickerKey: InjectionKey<Ref<string | null>> = Symbol('ai-reaction-picker')

export interface TaskRefs {
  readonly projectId: string | null
  readonly enabled: boolean
  /** Whether "#12" becomes a link as well, not only "task#12". */
  readonly allowBare?: boolean
  resolve: (number: number) => { id: string; projectId: string; number: number; title: string } | null
}
export const taskRefsKey: InjectionKey<ComputedRef<TaskRefs | null>> = Symbol('velmora-task-refs')

/** A view that opens threads inside itself, such as the assistant's home on phones. */
export interface ThreadSurfaceHost {
  openThread: (threadId: string, options?: { answer?: boolean }) => unknown
}
export const threadSurfaceHostKey: InjectionKey<ThreadSurfaceHost> = Symbol('thread-surface-host')
