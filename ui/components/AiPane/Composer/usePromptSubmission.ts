import type { AiAttachment, PaneContext } from '@shared/ai/prompt-records.ts'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Editor, JSONContent } from '@tiptap/core'
import { until } from '@vueuse/core'
import { nextTick, ref, type Ref } from 'vue'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { normalizeMentionTarget } from '@/model/ai/prompt/mention-text.ts'
import {
  documentAfter,
  joinDocuments,
  type PromptNode,
  serializePromptDoc,
} from '@/model/ai/prompt/prompt-document.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import { announce } from '@/platform/announcer.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { createMentionedAgentLauncher } from '@/store/ai/agent-thread-launcher.ts'
import { revokeAttachmentPreview } from '@/store/ai/prompts/attachment-files.ts'
import { withMentionedThreads } from '@/store/ai/prompts/mentioned-threads.ts'
import type { PromptSendOptions } from '@/store/ai/prompts/prompt-sender.ts'
import { returnUnsent } from '@/store/ai/prompts/unsent-prompts.ts'
import { keepSentPrompt } from '@/store/ai/prompts/sent-prompts.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { NumberedAnswer } from '../Dock/dock-keys.ts'
import { applyComposerContent, composerText, forgetEdits } from './composer-document.ts'

export interface ComposerDock {
  kind: string
  requestId?: string
}
export interface PromptSubmission {
  /** Message about the last prompt: why it wasn't sent, or that it is still being sent. */
  notice: Ref<string | null>
  hasContent: () => boolean
  handleSubmit: () => Promise<void>
  /** Queues the prompt without answering a pending request. */
  handleQueue: () => Promise<void>
  handleSteer: (interrupt?: boolean) => Promise<void>
  retryLastSend: () => boolean
}
interface PromptPayload {
  sessionKey: string
  text: string
  attachments: AiAttachment[]
  options: PromptSendOptions
  editorJson: JSONContent
  /** The agent's request that was pending when the prompt was sent. The prompt must not answer a later one. */
  dock: ComposerDock | null
  isAnswer: boolean
}
/** Whether the text is a single digit. Buttons for answers show numbers, which people also type into the prompt. */
export const isAnswerNumber = (text: string): boolean => /^[1-9]$/.test(text)
const isNumber = (
  text: string,
  attachments: readonly unknown[],
  contexts: readonly unknown[] = [],
): boolean => !attachments.length && !contexts.length && isAnswerNumber(text)

type Action = 'send' | 'queue' | 'steer'

/** Delay before a notice says that a prompt is still being sent. Most prompts take less. */
const SENDING_MS = 1000
const SENDING_LENGTH = 80

/** The objective of a /goal command, empty if it is missing. Null for other prompts. */
function goalOf(text: string): string | null {
  const found = /^\/goal(?:\s+([^]*))?$/.exec(text)
  return found && (found[1] ?? '').trim()
}

/** The agent that shall get the prompt in a new thread. */
function findChosenAgent({ attrs, content }: PromptNode): string | undefined {
  const target = attrs?.ownThread ? normalizeMentionTarget(attrs.target) : null
  if (target && typeof target === 'object' && 'agentId' in target) return target.agentId
  return content?.map(findChosenAgent).find(id => id !== undefined)
}

export function usePromptSubmission(options: {
  sessionKey: () => string
  session: () => PageAiSession | undefined
  editor: () => Editor | undefined
  isDisabled: () => boolean
  dock: () => ComposerDock | null
  isAnswer: () => boolean
  findAnswer: (digit: string) => NumberedAnswer | undefined
  resetHistory: () => void
  syncComposerDraft: () => void
  takeUnread: () => Promise<AiAttachment[]>
  openGoalEditor: () => void
  /** Called before a prompt is sent to this thread. */
  onSay: () => void
  cwd: () => string
}): PromptSubmission {
  const store = useVelmora()
  const notice = ref<string | null>(null)
  let failed: { action: Action; document: PromptNode } | null = null
  /**
   * Attachments of the last prompt. The next one waits for them, so that prompts are sent in the order in which they were
   * written.
   */
  let files: Promise<AiAttachment[]> = Promise.resolve([])
  const launchAgentThread = createMentionedAgentLauncher(store, options.cwd)

  function readComposerPayload(editor: Editor) {
    const editorJson = editor.getJSON()
    const parts = serializePromptDoc(editorJson, () => null)
    const text = parts?.instructionText ?? composerText(editor).trim()
    const hasMentions = parts?.displaySegments.some(({ kind }) => kind === 'mention') ?? false
    return { editorJson, parts, text, hasText: !!text || !!parts?.contexts.length || hasMentions }
  }
  function hasContent(): boolean {
    const editor = options.editor()
    return !!editor && (readComposerPayload(editor).hasText || !!options.session()?.pendingAttachments.length)
  }

  function consumePromptPayload(): PromptPayload | null {
    const editor = options.editor()
    if (!editor || options.isDisabled() || !hasContent()) return null
    const sessionKey = options.sessionKey()
    const { editorJson, parts, text } = readComposerPayload(editor)
    const session = options.session()
    const attachments = session?.pendingAttachments ?? []
    const isAnswer = options.isAnswer()
    options.resetHistory()
    // Save the last letters before the prompt is cleared. If a phone loses its connection and then its page, the text isn't lost.
    options.syncComposerDraft()
    editor.commands.clearContent()
    forgetEdits(editor)
    if (attachments.length) store.updateAiSessionComposer(sessionKey, { text: '', attachments: [] })
    options.syncComposerDraft()
    const { contexts, displaySegments, text: displayText } = parts ?? {}
    return {
      sessionKey,
      text,
      attachments,
      options: {
        ...(parts && { contexts, displaySegments, displayText, historyText: text }),
        isForTurn: !!session && (session.status === 'awaiting-input' || isSessionBusy(session)),
      },
      editorJson,
      dock: options.dock(),
      isAnswer,
    }
  }

  /**
   * Returns an unsent prompt to the composer, before text that was typed meanwhile. If another thread is shown by now, the prompt
   * becomes the draft of its own thread.
   */
  function restorePayload({ attachments, editorJson, sessionKey, text }: PromptPayload): void {
    const editor = options.editor()
    if (!editor || editor.isDestroyed || sessionKey !== options.sessionKey())
      return returnUnsent(store, sessionKey, {
        text,
        document: { version: 1, content: editorJson },
        attachments,
      })
    const others = store.state.aiSessions[sessionKey]?.pendingAttachments ?? []
    const restored = joinDocuments(editorJson as PromptNode, editor.getJSON() as PromptNode)
    // If the composer is empty and has the focus, the person is about to type the next prompt. Begin a new paragraph for it.
    const next = editor.isEmpty && editor.isFocused ? [{ type: 'paragraph' }] : []
    applyComposerContent(editor, { ...restored, content: [...(restored.content ?? []), ...next] })
    forgetEdits(editor)
    if (attachments.length)
      store.updateAiSessionComposer(sessionKey, { attachments: [...attachments, ...others] })
    options.syncComposerDraft()
  }

  async function deliver(payload: PromptPayload, action: Action, interrupt: boolean): Promise<boolean> {
    const { attachments, dock, isAnswer, sessionKey, text } = payload
    const isAlone = isNumber(text, attachments, payload.options.contexts)
    const isSame = options.dock()?.requestId === dock?.requestId
    const isReply = dock !== null && isSame && isAnswer
    const answer = isReply && isAlone ? options.findAnswer(text) : undefined
    if (answer) {
      answer.choose()
      return true
    }
    // Don't send a number alone to a running agent. It was meant for a request that is gone or not shown yet.
    const isForRequest = isAlone && (!!options.dock() || payload.options.isForTurn)
    if (!isReply && isForRequest && action !== 'queue') {
      // Clearing the prompt also clears the notice, so set it afterwards.
      await nextTick()
      notice.value = 'Nothing was answered. Read what the agent asks now, then send the number again.'
      return true
    }
    const launched =
      action !== 'steer' && !goalOf(text)
        ? launchAgentThread(payload, findChosenAgent(payload.editorJson as PromptNode))
        : null
    if (launched) {
      await launched
      return true
    }
    options.onSay()
    const { displaySegments = [], contexts = [] } = payload.options
    const all: PaneContext[] = await withMentionedThreads(contexts, displaySegments)
    const sent: PromptSendOptions = {
      ...payload.options,
      ...(all.length && { contexts: all }),
      waitsForAnswers: true,
    }
    const objective = goalOf(text)
    if (objective) return store.startAiThreadGoal(sessionKey, objective, attachments, sent)
    if (dock && action !== 'queue' && (interrupt || isAnswer))
      return store.redirectPendingInput(sessionKey, { ...sent, ...dock, text, attachments })
    if (action !== 'steer') return store.sendAiPrompt(sessionKey, text, attachments, sent)
    return store.steerAiPrompt(sessionKey, text, attachments, { ...sent, interrupt })
  }
  /** Shows a notice when sending takes long. Until the session has a steering prompt, it is visible nowhere else. */
  function tellLateSending({ options: { displayText }, sessionKey, text }: PromptPayload): () => void {
    let told: string | null = null
    const timer = setTimeout(() => {
      if (store.state.aiSessions[sessionKey]?.optimisticSubmittedTurn) return
      notice.value = told = `Sending “${truncateAtWord(displayText || text, SENDING_LENGTH)}”…`
    }, SENDING_MS)
    return () => {
      clearTimeout(timer)
      if (told && notice.value === told) notice.value = null
    }
  }
  function sayIfQueued({ sessionKey, text }: PromptPayload): void {
    const last = store.state.aiSessions[sessionKey]?.queuedPrompts.at(-1)
    if (last?.kind === 'queue' && (last.modelText ?? last.text) === text)
      announce(`Queued: ${truncateAtWord(last.text, SENDING_LENGTH)}`)
  }
  /**
   * If the session is still loading, waits for its saved draft, which may add text to the prompt. Returns false if the person
   * typed on meanwhile, as they will send the prompt themselves.
   */
  async function isWhole(): Promise<boolean> {
    const editor = options.editor()
    if (!editor) return true
    const typed = composerText(editor)
    await until(() => options.session()?.recovering === true).toBe(false)
    await nextTick()
    return !editor.isDestroyed && composerText(editor).endsWith(typed)
  }
  async function run(action: Action, interrupt = false): Promise<void> {
    const session = options.session()
    if (session?.recovering && !isAiSessionView(session) && !(await isWhole())) return
    const editor = options.editor()
    if (editor && !options.isDisabled() && goalOf(composerText(editor).trim()) === '')
      return options.openGoalEditor()
    const payload = consumePromptPayload()
    if (!payload) return
    notice.value = null
    failed = null
    const unread = options.takeUnread()
    files = files.then(() => unread)
    payload.attachments = [...payload.attachments, ...(await files)]
    const { attachments, editorJson, text } = payload
    keepSentPrompt(text || (payload.options.displayText ?? ''), {
      document: editorJson as PromptNode,
      attachments,
    })
    const endSending = tellLateSending(payload)
    const isSent = await deliver(payload, action, interrupt)
      .catch((error: unknown) => {
        notice.value = toErrorMessage(error)
        return false
      })
      .finally(endSending)
    if (isSent) {
      payload.attachments.forEach(revokeAttachmentPreview)
      sayIfQueued(payload)
    } else {
      failed = { action, document: editorJson as PromptNode }
      // The error in the thread disappears once the backend is back, so show a notice here, too. On remote clients the error
      // stays.
      if (store.state.backendHealth.status !== 'ready' && !isRemoteControlClient())
        notice.value ??= 'Not sent: the backend was being restored. Send it once more.'
      restorePayload(payload)
    }
  }
  return {
    notice,
    hasContent,
    handleSubmit: () => run('send'),
    handleQueue: () => run('queue'),
    handleSteer: (interrupt = false) => run('steer', interrupt),
    retryLastSend() {
      const editor = options.editor()
      if (!editor || !hasContent()) return false
      const all = editor.getJSON() as PromptNode
      const next = failed && documentAfter(all, failed.document)
      // Send only the prompt that failed. Text that was written after it is another prompt and stays here.
      if (next) applyComposerContent(editor, failed!.document)
      void run(failed?.action ?? 'send')
      if (next) {
        applyComposerContent(editor, editor.isEmpty ? next : all)
        options.syncComposerDraft()
      }
      return true
    },
  }
}
