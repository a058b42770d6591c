/*
 * Turns the ids and raw setting values in a thread tool call into text a person can read. The
 * result is one computed object with two maps, for permission options and queued messages, and a
 * `setting` function. The maps are filled first from earlier tool output in the call's session,
 * then, while the call is pending, from the target thread's live state, which overwrites the same
 * ids. `setting` looks values up in the options of whichever agent the call concerns.
 */
import { normalizeSpeedTier } from '@shared/ai/speed-tier.ts'
import { computed, type ComputedRef } from 'vue'
import { findAgent } from '@/model/agents/agents.ts'
import { modelSelectOptions } from '@/model/ai/models/models.ts'
import { permissionModeOptions } from '@/model/ai/models/permission-modes.ts'
import { effortOptions } from '@/model/ai/models/session-settings-view.ts'
import { formatSpeedTierLabel, getSpeedTierOptions } from '@/model/ai/models/speed-tiers.ts'
import type { ActionLabels, ActionPhase } from '@/model/ai/tools/thread-action-sentence.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'
import { recognizeAppTool } from '@/model/ai/tools/tool-classification.ts'
import { isRecord, textOf, toolCallArguments, unwrapToolOutput } from '@/model/ai/tool-values.ts'
import type { ToolPart } from '@/model/ai/ui-message.ts'
import { findSessionOfTurns } from '@/store/ai/sessions/session-of-turn.ts'
import { state } from '@/store/app/state.ts'

/**
 * For tools outside this list, `names` returns empty maps without walking through the turns.
 */
const NEEDS_NAMES = ['respond_thread_plan', 'respond_thread_permission', 'edit_thread_queue']
/** The `get_thread` tool shortens queued messages to this length, so only their beginnings can be compared. */
const QUEUE_TEXT_LENGTH = 200

/** Finds readable names for the ids in a tool call, in earlier `get_thread` results and in the thread that the call changes. */
export function useThreadActionLabels(call: {
  tool: () => string
  part: () => ToolPart
  turnId: () => string
  threadId: ComputedRef<string | null>
  phase: ComputedRef<ActionPhase>
}): ComputedRef<ActionLabels> {
  const target = computed(() => state.aiSessions[`ai:${call.threadId.value}`])

  // Walks the turns in order and stops at the call itself, so only results from before it count.
  // If several results name the same id, the latest one wins.
  function addTold(options: Map<string, string>, queue: Map<string, string>): void {
    const { toolCallId } = call.part()
    const turns = findSessionOfTurns(state, new Set([call.turnId()]))?.turns ?? []
    for (const { items } of turns)
      for (const item of items) {
        if (item.kind !== 'tool') continue
        const { id, input, name, output } = item.call
        // This leaves the whole function, not just the inner loop.
        if (id === toolCallId) return
        if (!output || recognizeAppTool(name, input)?.name !== 'get_thread') continue
        const value = unwrapToolOutput(output)
        if (textOf(toolCallArguments(input).threadId) !== call.threadId.value || !isRecord(value)) continue
        // Tool output has no guaranteed shape: anything but an array counts as empty, and entries
        // that aren't records are dropped.
        const list = (found: unknown) => (Array.isArray(found) ? found.filter(isRecord) : [])
        for (const option of list(value.pendingPermissions).flatMap(({ options: some }) => list(some)))
          if (textOf(option.id)) options.set(textOf(option.id), textOf(option.title))
        for (const { id: queuedId, text } of list(value.queue)) {
          // Spreading counts code points, so an emoji outside the basic plane counts once, not
          // twice. A text of exactly 200 gets the ellipsis too, as it may have been cut there; one
          // of 199 stays as it is.
          const isCut = [...textOf(text)].length >= QUEUE_TEXT_LENGTH
          queue.set(textOf(queuedId), isCut ? `${textOf(text)}…` : textOf(text))
        }
      }
  }
  const names = computed(() => {
    const [options, queue] = [new Map<string, string>(), new Map<string, string>()]
    if (!call.threadId.value || !NEEDS_NAMES.includes(call.tool())) return { options, queue }
    addTold(options, queue)
    if (call.phase.value === 'running' || call.phase.value === 'intent') {
      for (const { options: offered } of target.value?.pendingPermissions ?? [])
        for (const { id, title } of offered) options.set(id, title)
      // Replaces a shortened text from `addTold` with the full one.
      for (const { id, text } of target.value?.queuedPrompts ?? []) queue.set(id, text)
    }
    return { options, queue }
  })

  const configOptions = computed(() => {
    // A provider named in the call comes first, even if its options are unknown: the list is then
    // empty instead of falling back to another agent's options.
    const named = textOf(toolCallArguments(call.part().input).provider)
    if (named) return state.agentConfigOptions[named] ?? []
    if (target.value?.configOptions.length) return target.value.configOptions
    const entry = call.threadId.value ? resolveAiThreadEntry(state, call.threadId.value) : null
    return (entry && state.agentConfigOptions[entry.provider]) ?? []
  })
  function setting(name: string, value: string): string | null {
    const options = configOptions.value
    const nameIn = (list: readonly { value: string; name: string }[]) =>
      list.find(option => option.value === value)?.name ?? null
    switch (name) {
      case 'provider':
        return findAgent(value, state.availableAgents, state.registryAgents)?.name ?? null
      case 'model':
        return nameIn(modelSelectOptions(options))
      case 'effort':
        return effortOptions(options).find(option => option.value === value)?.label ?? null
      case 'speed': {
        // An unknown tier still gets a label made from the raw value, while the other settings
        // give null if nothing matches.
        const tier = normalizeSpeedTier(value)
        const known = getSpeedTierOptions(options)?.tiers.find(({ id }) => id === tier)
        return known?.name ?? formatSpeedTierLabel(value)
      }
      case 'permissionMode':
        return nameIn(permissionModeOptions(options))
      default:
        return null
    }
  }
  return computed(() => ({ ...names.value, setting }))
}
