/*
 * Reports the current line to the backend after a pause in typing and offers the suggestion that
 * comes back as an event. An answer is stored with its text and cursor, and `current` exposes it
 * only while the line still matches both. The watchers start new reports, and a change of session
 * or model discards the stored answer.
 */
import { useDebounceFn } from '@vueuse/core'
import { computed, type ComputedRef, onScopeDispose, shallowRef, watch } from 'vue'
import { hasBackend, invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { PromptLine } from './useTerminalAutocomplete.ts'

const NOTIFY_MS = 300

interface AiCompletionOptions {
  line: () => PromptLine
  isRecalled: () => boolean
  acceptingInput: () => boolean
  sessionId: () => string | null
  runtimeKey: () => string | null
  projectId: () => string | null
}
export interface AiCompletionClient {
  enabled: ComputedRef<boolean>
  aiSuggestion: ComputedRef<string>
  loading: ComputedRef<boolean>
  /** After the person has accepted the first part of a suggestion, keeps the rest for the new line. */
  advance: (text: string, line: PromptLine) => void
}
interface Answer extends PromptLine {
  suggestion: string
  loading: boolean
}

/** Lets an agent complete the current line. Its answer counts only for the line that it was made for. */
export function createAiCompletionClient(options: AiCompletionOptions): AiCompletionClient {
  const { state } = useVelmora()
  const answer = shallowRef<Answer | null>(null)
  // Highest request ID seen in this session. With 5 stored, 4 is dropped, while another message
  // for 5 still counts, so a result can follow its loading notice.
  let newest = -1

  const enabled = computed(() => !!state.settings.aiCompletionProvider)
  const isSame = (line: PromptLine) => {
    const now = options.line()
    return line.text === now.text && line.cursor === now.cursor
  }
  // A changed line only hides the answer. If the person types a letter and deletes it again, the
  // same suggestion reappears without a new request.
  const current = computed(() =>
    answer.value && isSame(answer.value) && !options.isRecalled() ? answer.value : null,
  )

  // All conditions are read when the delay ends, so a burst of typing sends just its last line. An
  // answer that is still loading, or has an empty suggestion, also prevents a request.
  const report = useDebounceFn(() => {
    const sessionId = options.sessionId()
    if (!sessionId || !enabled.value || !hasBackend() || current.value || options.isRecalled()) return
    const { cursor, text: input } = options.line()
    const place = { sessionId, runtimeKey: options.runtimeKey(), projectId: options.projectId() }
    const notice = { ...place, input, cursor, acceptingInput: options.acceptingInput() }
    invokeBackend('notify_terminal_input', notice).catch((error: unknown) =>
      console.warn('[terminal-autocomplete] notify_terminal_input failed:', error),
    )
  }, NOTIFY_MS)
  const dispose = (sessionId: string | null) => {
    if (sessionId && enabled.value && hasBackend())
      invokeBackend('dispose_terminal_completion', { sessionId }).catch(() => {})
  }

  // The getter returns a new array each time, so the callback runs whenever something it reads
  // changes, even if the values end up equal.
  watch(
    () => [options.line(), options.acceptingInput()] as const,
    () => void report(),
  )
  // Provider and model are joined into one string so that they are compared by value.
  watch(
    [options.sessionId, () => [state.settings.aiCompletionProvider, state.settings.aiCompletionModel].join()],
    (_, [before]) => {
      // Only another session resets `newest`, since its request IDs may be lower. After a mere
      // change of model, older IDs stay excluded.
      if (before !== options.sessionId()) {
        dispose(before)
        newest = -1
      }
      answer.value = null
      void report()
    },
  )
  const subscription = subscribeBackendEvent('terminal:ai-completion', told => {
    if (told.sessionId !== options.sessionId() || told.requestId < newest) return
    // Raised before the line is compared, so an answer for a line that has since changed still
    // shuts out older ones.
    newest = told.requestId
    const { cursor, input: text, status } = told
    if (!isSame({ text, cursor })) return
    const suggestion = status === 'loading' || status === 'cleared' ? '' : (told.text ?? '')
    answer.value = status === 'cleared' ? null : { text, cursor, suggestion, loading: status === 'loading' }
  })
  onScopeDispose(() => {
    // The subscription is a promise, so the listener is removed even if the scope ends before it
    // resolves.
    void subscription.then(remove => remove())
    dispose(options.sessionId())
  })
  return {
    enabled,
    aiSuggestion: computed(() => current.value?.suggestion ?? ''),
    loading: computed(() => current.value?.loading ?? false),
    // For the line `git status` and the rest ` --short`, the stored answer matches the new line at
    // once, so `report` asks for nothing. An empty rest clears the answer and allows a new
    // request.
    advance: (suggestion, line) =>
      (answer.value = suggestion ? { ...line, suggestion, loading: false } : null),
  }
}
