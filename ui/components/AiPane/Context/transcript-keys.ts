// What a message list shares with everything that it shows.

import type { AgentSummary } from '@shared/ai/turn-origins.ts'
import type { ComputedRef, InjectionKey, Ref } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'

/** The keys drawn beside "copy" and "undo": only the message that a shortcut would take has some. */
export interface TranscriptShortcutKbds {
  copy: (messageId: string) => string[]
  undo: (messageId: string) => string[]
}
export const transcriptShortcutKbdsKey: InjectionKey<TranscriptShortcutKbds> = Symbol(
  'ai-transcript-shortcut-kbds',
)

/** Whose transcript it is, for naming the authors of its messages. */
export interface TranscriptAuthors {
  readonly session: PageAiSession | null
  readonly view: { provider: string; purpose?: string; agent: AgentSummary | null }
  /** Where the thread is shown, such as "rail". */
  readonly surface?: string
}
export const transcriptAuthorsKey: InjectionKey<TranscriptAuthors> = Symbol('ai-transcript-authors')

/** The message for which "More emoji…" was chosen. */
export const reactionPickerKey: InjectionKey<Ref<string | null>> = Symbol('ai-reaction-picker')

/** Finds the tasks that texts name by number. */
export interface TaskRefs {
  readonly projectId: string | null
  readonly enabled: boolean
  /** "#12" is a task, too, not only "task#12". */
  readonly allowBare?: boolean
  resolve: (number: number) => { id: string; projectId: string; number: number; title: string } | null
}
export const taskRefsKey: InjectionKey<ComputedRef<TaskRefs | null>> = Symbol('velmora-task-refs')

/** A place that opens threads inside of itself, such as the phone's home of the assistant. */
export interface ThreadSurfaceHost {
  openThread: (threadId: string, options?: { answer?: boolean }) => unknown
}
export const threadSurfaceHostKey: InjectionKey<ThreadSurfaceHost> = Symbol('thread-surface-host')
