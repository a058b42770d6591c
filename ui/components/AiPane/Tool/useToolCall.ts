/*
 * Turns the tool part of a message into the values that its view shows. All of them are derived
 * from the `part` getter, so they follow the call as it proceeds. A failure passes from the part's
 * state to the full error text and from there to its first line.
 */
import { computed, type ComputedRef, type Ref } from 'vue'
import { useFreshFailureFlag } from '@/components/Common/Looks/useFreshFailureFlag.ts'
import {
  firstErrorLine,
  toolStepDuration,
  type ToolStepStatus,
  toolStepStatus,
} from '@/model/ai/transcript/activity-steps.ts'
import {
  type Fields,
  toolCallArguments,
  toolCallErrorText,
  unwrapToolOutput,
} from '@/model/ai/tool-values.ts'
import type { ToolPart } from '@/model/ai/ui-message.ts'

export interface ToolCallView {
  fields: ComputedRef<Fields>
  output: ComputedRef<unknown>
  status: ComputedRef<ToolStepStatus>
  hasFailed: ComputedRef<boolean>
  errorText: ComputedRef<string>
  errorSummary: ComputedRef<string>
  duration: ComputedRef<string | undefined>
  /** Whether the call failed while it was visible. Screen readers only announce such errors. */
  isFresh: Readonly<Ref<boolean>>
}

/**
 * `live` only influences the status and whether a failure is fresh. The other values depend on the
 * part alone.
 */
export function useToolCall(part: () => ToolPart, live: () => boolean): ToolCallView {
  const hasFailed = computed(() => part().state === 'output-error')
  // Empty unless the call has failed, so the summary derived from it can't show an error for other
  // states.
  const errorText = computed(() => (hasFailed.value ? toolCallErrorText(part().errorText ?? '') : ''))
  return {
    fields: computed(() => toolCallArguments(part().input)),
    output: computed(() => unwrapToolOutput(part().output)),
    status: computed(() => toolStepStatus(part(), live())),
    hasFailed,
    errorText,
    errorSummary: computed(() => firstErrorLine(errorText.value)),
    duration: computed(() => toolStepDuration(part())),
    isFresh: useFreshFailureFlag(() => hasFailed.value, live),
  }
}
