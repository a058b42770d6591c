/*
 * Starts an assistant thread from the composer's input and sends its first prompt. The request is
 * checked first. A session record is then built and turned into a spec, from which the backend
 * returns the thread's view. The store gets that view before the thread is selected and the prompt
 * goes out, either as a goal or as a plain message. If sending fails, the input is handed back
 * under the new thread's key and the promise rejects, although the thread exists by then.
 */
import { createAiSession } from '@shared/ai/create-session.ts'
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { AiSession } from '@shared/ai/session-records.ts'
import { createThreadId } from '@shared/ids.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { normalizeModelId } from '@/model/ai/models/models.ts'
import { isSessionViewReply } from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { buildAiSessionSpec } from '@/model/ai/models/session-spec.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { SessionViews } from './sessions/session-views.ts'
import type { SendPrompts } from './prompts/send-prompts.ts'
import type { ThreadGoals } from './thread-goals.ts'
import type { UnsentPrompts } from './prompts/unsent-prompts.ts'
import { withMentionedThreads } from './prompts/mentioned-threads.ts'
import type { PromptSendOptions } from './prompts/prompt-sender.ts'
import { returnUnsent } from './prompts/unsent-prompts.ts'

export type RailThreadSettings = Pick<
  AiSession,
  'mode' | 'permissionMode' | 'effort' | 'speed' | 'extendedContext'
>
export interface RailThreadRequest {
  /** The project that the thread is about. Null if it is about none. */
  projectId: string | null
  text: string
  options: PromptSendOptions
  /** The composer's document, which is put back into the composer if the prompt can't be sent. */
  document: unknown
  attachments: AiAttachment[]
  agent: { provider: string; model: string | null }
  settings: RailThreadSettings
}
export interface RailThreadCreation {
  createRailThread: (request: RailThreadRequest) => Promise<string>
}

/**
 * Provider and model come from the same pair of settings. Without an own provider, the own model
 * is ignored too, as it may not belong to the default provider.
 */
export function appAiPromptModel(settings: AppSettings): RailThreadRequest['agent'] {
  const { appAiPromptModel: own, appAiPromptProvider, defaultAiModel, defaultAiProvider } = settings
  return appAiPromptProvider
    ? { provider: appAiPromptProvider, model: normalizeModelId(own) }
    : { provider: defaultAiProvider, model: normalizeModelId(defaultAiModel) }
}
/**
 * A function, so that each draft gets its own object to change. Resetting a draft assigns this
 * result over the old settings, so a key left out here would keep its old value.
 */
export const newThreadDefaults = (): RailThreadSettings => ({
  mode: 'agent',
  permissionMode: null,
  effort: null,
  speed: null,
  extendedContext: false,
})

export const assistantMentionOnly = (text: string): boolean => /^@orvo\s*$/i.test(text)

export function createRailThreadCreation(
  state: AppState,
  store: Pick<SessionViews, 'handleAiSessionViewChanged'> &
    Pick<SendPrompts, 'sendAiPrompt'> &
    Pick<ThreadGoals, 'startAiThreadGoal'> &
    Pick<UnsentPrompts, 'updateAiSessionComposer'>,
  select: (threadId: string) => void,
): RailThreadCreation {
  return {
    async createRailThread({ agent, attachments, document, options, projectId, settings, ...prompt }) {
      const text = prompt.text.trim()
      if (!text || assistantMentionOnly(text)) throw new Error('Enter a message')
      const project = state.data.projects.find(({ id }) => id === projectId)
      if (projectId !== null && !project) throw new Error('Project unavailable')
      // Awaited before the backend is called, so a failure here leaves no empty thread behind.
      const contexts = await withMentionedThreads(options.contexts ?? [], options.displaySegments ?? [])
      if (!agent.provider) throw new Error('Choose an AI agent in Settings')

      const session = createAiSession(agent.provider, project?.path ?? '', 'Orvo', createThreadId(), {
        ...settings,
        model: agent.model,
        projectRootPath: project?.path ?? null,
        purpose: 'orvo',
      })
      const view = await invokeBackend('ensure_ai_session_view', {
        spec: buildAiSessionSpec(session, state.settings),
      })
      if (!isSessionViewReply(view)) throw new Error('Conversation could not be started')
      // From here on, the id in the reply counts, not the one created above.
      const { threadId } = view
      store.handleAiSessionViewChanged({ threadId, view })
      select(threadId)

      const key = aiThreadSessionKey(threadId)
      const sent = { ...options, ...(contexts.length && { contexts }) }
      // "/goal fix the tests" gives "fix the tests". The pattern also matches line breaks, so a
      // longer objective stays whole. A bare "/goal" doesn't match and is sent as a plain prompt.
      const objective = /^\/goal\s+([^]+)/.exec(text)?.[1]
      const isSent = await (objective
        ? store.startAiThreadGoal(key, objective, attachments, sent)
        : store.sendAiPrompt(key, text, attachments, sent))
      if (isSent) return threadId
      returnUnsent({ ...store, state }, key, { text: options.displayText ?? text, document, attachments })
      throw new Error(state.aiSessions[key]?.error ?? 'Message could not be sent')
    },
  }
}
