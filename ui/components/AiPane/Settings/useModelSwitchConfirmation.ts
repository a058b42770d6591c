/*
 * Asks for a second choice before a thread with history goes to another agent. The first
 * `isConfirmed` call for such a row returns false and stores its id, which makes `hint` show the
 * warning. The next call for the same row returns true, while moving to another row clears the id.
 */
import { computed, type ComputedRef, ref, watch } from 'vue'
import { listWords } from '@/model/app/texts/formats.ts'
import { type ModelPaletteItem, paletteItemAgentId } from '@/model/ai/models/model-palette.ts'

/**
 * If a thread switches to another agent, the new one doesn't know the conversation's full context. The person must therefore
 * choose it twice.
 */
export function useModelSwitchConfirmation(options: {
  activeItem: () => ModelPaletteItem | undefined
  agentName: (agentId: string) => string
  currentAgentId: () => string | undefined
  hasHistory: () => boolean
  isBusy: () => boolean
  /** Commands that end with the current agent. */
  running: () => readonly string[]
}): { isConfirmed: (item: ModelPaletteItem) => boolean; hint: ComputedRef<string | null> } {
  const awaited = ref<string | null>(null)
  watch(
    () => options.activeItem()?.id,
    () => (awaited.value = null),
  )
  return {
    // Changes state, so call it only when a row is really chosen, not while rendering.
    isConfirmed(item) {
      const current = options.currentAgentId()
      const next = paletteItemAgentId(item)
      // Without history, a current agent or an agent for the row, nothing is lost and one choice
      // is enough.
      const isSwitch = options.hasHistory() && !!current && !!next && next !== current
      if (!isSwitch || awaited.value === item.id) return true
      awaited.value = item.id
      return false
    },
    hint: computed(() => {
      const item = options.activeItem()
      if (!item || item.id !== awaited.value) return null
      const name = options.agentName(paletteItemAgentId(item) ?? '')
      const later = options.isBusy() ? ' once this thread is idle' : ''
      const ended = options.running().map(command => `“${command}”`)
      const loss = ended.length ? ` This ends ${listWords(ended)}.` : ''
      return `Enter again to switch to ${name}${later}. History is replayed as text, not native context.${loss}`
    }),
  }
}
