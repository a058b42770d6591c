import { computed, type ComputedRef } from 'vue'
import { createAiCompletionClient } from './ai-completion-client.ts'
import {
  type AutocompleteOptions,
  type TerminalAutocomplete,
  useTerminalAutocomplete,
} from './useTerminalAutocomplete.ts'

export interface TerminalCompletion {
  suggest: TerminalAutocomplete
  ghost: ComputedRef<string>
  handleKeyEvent: (event: KeyboardEvent) => boolean
}

export function useTerminalCompletion(options: AutocompleteOptions): TerminalCompletion {
  const suggest = useTerminalAutocomplete(options)
  const { line } = suggest
  const ai = createAiCompletionClient({
    line: () => line.value,
    isRecalled: () => suggest.isRecalled.value,
    acceptingInput: options.enabled,
    sessionId: options.sessionId,
    runtimeKey: options.runtimeKey,
    projectId: options.projectId,
  })

  /** Whether the person has moved in the list. Keys then accept its selected row instead of the agent's suggestion. */
  const isListUsed = () => suggest.isOpen.value && suggest.isChosen.value
  function accept({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent): boolean {
    const rest = ai.aiSuggestion.value
    if (
      !rest ||
      isListUsed() ||
      altKey ||
      ctrlKey ||
      metaKey ||
      shiftKey ||
      (key !== 'Tab' && key !== 'ArrowRight')
    )
      return false
    const isWord = key === 'ArrowRight' && !suggest.isOpen.value
    const taken = isWord ? /^\s*\S+/.exec(rest)![0] : rest
    const { cursor, text } = line.value
    ai.advance(rest.slice(taken.length), { text: text + taken, cursor: cursor + taken.length })
    options.applyEdit({ from: cursor, to: cursor, insert: taken })
    return true
  }
  return {
    suggest,
    ghost: computed(() => {
      const { cursor, text } = line.value
      if (!ai.enabled.value || isListUsed()) return suggest.ghostText.value
      return ai.aiSuggestion.value || (ai.loading.value && cursor === text.length ? '…' : '')
    }),
    handleKeyEvent: event => accept(event) || suggest.handleKeyEvent(event),
  }
}
