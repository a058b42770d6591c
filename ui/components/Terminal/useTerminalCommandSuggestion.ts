import type { CommandSuggestionContext, CommandSuggestionExchange } from '@shared/contract/terminals.ts'
import { plainFailure, toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, reactive, type Ref, ref, toRefs } from 'vue'
import { cleanPastedText } from '@/model/terminals/pasted-text.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'

interface SuggestionOptions {
  readContext: () => Promise<CommandSuggestionContext>
  /** Whether the terminal could take it. */
  run: (command: string) => boolean
  /** Gives the keyboard back. */
  onClosed: () => void
}
export interface TerminalCommandSuggestion {
  status: Ref<'idle' | 'input' | 'loading' | 'review' | 'error'>
  isOpen: ComputedRef<boolean>
  /** What stands in the field. */
  currentPrompt: Ref<string>
  /** What was asked last. */
  lastPrompt: Ref<string>
  generatedCommand: Ref<string>
  error: Ref<string>
  exchanges: Ref<CommandSuggestionExchange[]>
  open: () => boolean
  close: () => void
  /** Closes it by a key that is easily a slip: what was asked stands there again the next time. */
  leave: () => void
  submitPrompt: () => void
  confirmCommand: () => void
  /** Asks how the command should be different. */
  requestModification: () => void
  retry: () => void
}

/** What is run must be what is shown: nothing in it is invisible, in another order, or far below the rest. */
function readCommand(answer: string): string {
  const text = answer
    .replaceAll(/\r\n?/g, '\n')
    .replaceAll('\t', ' ')
    .replaceAll(/\p{Cf}/gu, '')
  return cleanPastedText(text)
    .replaceAll(/\n\s*\n/g, '\n')
    .trim()
}

/** A short talk in which an agent writes one command for a terminal, which the person runs or not. */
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
  /** It stays the same to the end of a talk. */
  let agent: { agentId: string; model: string | null } | null = null
  let requests = 0
  let left = ''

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
    Object.assign(talk, empty())
    options.onClosed()
  }
  async function ask(prompt: string): Promise<void> {
    if (!prompt) return
    const request = ++requests
    agent ??= chooseAgent()
    const question = { ...agent, history: exchanges.value, userPrompt: prompt }
    Object.assign(talk, { ...empty(), status: 'loading', lastPrompt: prompt })
    let answer: Partial<typeof talk>
    try {
      const context = await options.readContext()
      if (request !== requests) return
      const raw = await invokeBackend('generate_terminal_command_suggestion', { ...question, context })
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
    open() {
      if (talk.status === 'idle') Object.assign(talk, { status: 'input', currentPrompt: left })
      left = ''
      return true
    },
    close,
    leave() {
      left = talk.status === 'review' ? '' : talk.currentPrompt || talk.lastPrompt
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
