import type { CommandSuggestionContext, CommandSuggestionExchange } from '@shared/contract/terminals.ts'
import { plainFailure, toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, reactive, type Ref, ref, toRefs } from 'vue'
import { cleanPastedText } from '@/model/terminals/pasted-text.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'

interface SuggestionOptions {
  readContext: () => Omit<CommandSuggestionContext, 'recentOutput'>
  /** Returns what the terminal's latest commands have printed. */
  readOutput: () => Promise<string>
  run: (command: string) => boolean
  onClosed: () => void
  onError: (error: unknown) => void
}
export interface TerminalCommandSuggestion {
  status: Ref<'idle' | 'input' | 'loading' | 'review' | 'error'>
  isOpen: ComputedRef<boolean>
  currentPrompt: Ref<string>
  lastPrompt: Ref<string>
  generatedCommand: Ref<string>
  error: Ref<string>
  exchanges: Ref<CommandSuggestionExchange[]>
  /**
   * The terminal's output that is sent with the next request; null for none. It may contain a password that no pattern finds, so it
   * is sent only after the person has added it, and the dialog shows all of it.
   */
  output: Readonly<Ref<string | null>>
  addOutput: () => void
  leaveOutOutput: () => void
  open: () => boolean
  close: () => void
  /** Closes the dialog by Escape, which is easily pressed by mistake. The prompt is there again the next time. */
  leave: () => void
  submitPrompt: () => void
  confirmCommand: () => void
  requestModification: () => void
  retry: () => void
}

/** Removes invisible characters, changes of the text's direction and empty lines, so that the command runs as it is shown. */
function readCommand(answer: string): string {
  const text = answer
    .replaceAll(/\r\n?/g, '\n')
    .replaceAll('\t', ' ')
    .replaceAll(/\p{Cf}/gu, '')
  return cleanPastedText(text)
    .replaceAll(/\n\s*\n/g, '\n')
    .trim()
}

/** Conversation in which an agent writes one command for a terminal. The person decides whether to run it. */
export function useTerminalCommandSuggestion(options: SuggestionOptions): TerminalCommandSuggestion {
  const { state } = useVelmora()
  const empty = () => ({
    status: 'idle' as TerminalCommandSuggestion['status']['value'],
    currentPrompt: '',
    lastPrompt: '',
    generatedCommand: '',
    error: '',
  })
  const talk = reactive(empty())
  const exchanges = ref<CommandSuggestionExchange[]>([])
  const output = ref<string | null>(null)
  /** The agent that was chosen for the first request. It also gets the further requests of the conversation. */
  let agent: { agentId: string; model: string | null } | null = null
  let requests = 0
  let keptPrompt = ''

  function chooseAgent(): NonNullable<typeof agent> {
    const {
      defaultAiModel,
      defaultAiProvider,
      terminalCommandSuggestionModel,
      terminalCommandSuggestionProvider,
    } = state.settings
    return terminalCommandSuggestionProvider
      ? { agentId: terminalCommandSuggestionProvider, model: terminalCommandSuggestionModel ?? null }
      : { agentId: defaultAiProvider, model: defaultAiModel ?? null }
  }
  function close(): void {
    if (talk.status === 'idle') return
    requests++
    agent = null
    exchanges.value = []
    output.value = null
    Object.assign(talk, empty())
    options.onClosed()
  }
  async function ask(prompt: string): Promise<void> {
    if (!prompt) return
    const request = ++requests
    agent ??= chooseAgent()
    const context = { ...options.readContext(), recentOutput: output.value ?? '' }
    const question = { ...agent, context, history: exchanges.value, userPrompt: prompt }
    Object.assign(talk, { ...empty(), status: 'loading', lastPrompt: prompt })
    let answer: Partial<typeof talk>
    try {
      const raw = await invokeBackend('generate_terminal_command_suggestion', question)
      const command = readCommand(raw)
      if (!command) throw new Error('Agent returned an empty command.')
      answer = { status: 'review', generatedCommand: command }
    } catch (error) {
      answer = { status: 'error', error: plainFailure(toErrorMessage(error)) }
    }
    if (request !== requests) return
    if (answer.generatedCommand)
      exchanges.value = [...exchanges.value, { prompt, command: answer.generatedCommand }]
    Object.assign(talk, answer)
  }
  return {
    ...toRefs(talk),
    isOpen: computed(() => talk.status !== 'idle'),
    exchanges,
    output,
    addOutput() {
      const request = requests
      options.readOutput().then(text => {
        // The dialog shows the text before it is sent, so it comes too late for a request that has gone out.
        if (request === requests) output.value = text
      }, options.onError)
    },
    leaveOutOutput: () => void (output.value = null),
    open() {
      if (talk.status === 'idle') Object.assign(talk, { status: 'input', currentPrompt: keptPrompt })
      keptPrompt = ''
      return true
    },
    close,
    leave() {
      keptPrompt = talk.status === 'review' ? '' : talk.currentPrompt || talk.lastPrompt
      close()
    },
    submitPrompt: () => void ask(talk.currentPrompt.trim()),
    confirmCommand() {
      if (talk.status === 'review' && options.run(talk.generatedCommand)) close()
    },
    requestModification() {
      if (talk.status === 'review') Object.assign(talk, { generatedCommand: '', status: 'input' })
    },
    retry: () => void ask(talk.lastPrompt),
  }
}
