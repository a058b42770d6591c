import { computed, type ComputedRef } from 'vue'
import { createAiCompletionClient } from './ai-completion-client.ts'
import {
  type AutocompleteOptions,
  type TerminalAutocomplete,
  useTerminalAutocomplete,
} from './useTerminalAutocomplete.ts'

export interface TerminalCompletion {
  suggest: TerminalAutocomplete
  /** Shown behind the cursor, as if it were written. */
  ghost: ComputedRef<string>
  /** Whether the key took something over, or was for the menu. */
  handleKeyEvent: (event: KeyboardEvent) => boolean
}

/** All that is offered for the command that is being written: a menu, and what an agent would write. */
export function useTerminalCompletion(options: AutocompleteOptions): TerminalCompletion {
  const suggest = useTerminalAutocomplete(options)
  const { line } = suggest
  const ai = createAiCompletionClient({
    line: () => line.value,
    isRecalled: () => suggest.isRecalled.value,
    acceptingInput: options.enabled,
    sessionId: options.sessionId,
  })

  /** Who has moved in the list means what is marked there. */
  const isListUsed = () => suggest.isOpen.value && suggest.isChosen.value
  /** Takes over what an agent would write: all of it, or its next word. */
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
